import { normalizeChord } from './chords.ts';
import { DEFINITION_BY_ID, SCOPE_PRIORITY, SHORTCUT_DEFINITIONS, type ShortcutDefinition } from './definitions.ts';

/** The chords of changed actions, by action id. An empty list leaves an action without keys. */
export type ShortcutOverrides = Readonly<Record<string, readonly string[]>>;

/** The current chords of every action. */
export type ShortcutBindings = Readonly<Record<string, readonly string[]>>;

/** Uses the user's own chords, else those of the site, else the built-in ones. */
export function resolveBindings(overrides: ShortcutOverrides, siteOverrides: ShortcutOverrides = {}): ShortcutBindings {
  return Object.fromEntries(
    SHORTCUT_DEFINITIONS.map(({ id, defaultChords }) => {
      const own: unknown = overrides[id] ?? siteOverrides[id];
      return [id, Array.isArray(own) ? toChords(own) : defaultChords];
    }),
  );
}

/** Gives an action new chords, and removes these chords from the other actions of its scope. */
export function applyRebind(
  overrides: ShortcutOverrides,
  currentBindings: ShortcutBindings,
  actionId: string,
  chords: readonly string[],
): ShortcutOverrides {
  const action = DEFINITION_BY_ID.get(actionId);
  if (!action?.configurable) return overrides;
  const taken = new Set(toChords(chords));
  const next: Record<string, readonly string[]> = { ...overrides, [actionId]: [...taken] };
  for (const { id, scope, defaultChords } of SHORTCUT_DEFINITIONS) {
    if (id === actionId || scope !== action.scope) continue;
    const held = next[id] ?? currentBindings[id] ?? defaultChords;
    const left = held.filter((chord) => !taken.has(chord));
    if (left.length < held.length) next[id] = left;
  }
  return next;
}

export type ChordIndex = ReadonlyMap<string, readonly ShortcutDefinition[]>;

/** Lists the shortcuts of each chord, highest priority first. */
export function buildChordIndex(bindings: ShortcutBindings): ChordIndex {
  const index = new Map<string, ShortcutDefinition[]>();
  for (const scope of SCOPE_PRIORITY) {
    for (const definition of SHORTCUT_DEFINITIONS) {
      if (definition.scope !== scope) continue;
      for (const chord of new Set(bindings[definition.id])) {
        index.set(chord, [...(index.get(chord) ?? []), definition]);
      }
    }
  }
  return index;
}

/** Finds the other actions of the same scope that use the chord. */
export function findConflicts(index: ChordIndex, chord: string, actionId: string): ShortcutDefinition[] {
  const scope = DEFINITION_BY_ID.get(actionId)?.scope;
  const users = index.get(normalizeChord(chord) ?? '') ?? [];
  return users.filter((user) => user.id !== actionId && (!scope || user.scope === scope));
}

const toChords = (texts: readonly unknown[]): string[] =>
  texts.flatMap((text) => (typeof text === 'string' ? (normalizeChord(text) ?? []) : []));
