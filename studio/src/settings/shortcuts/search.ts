/*
 * Filters the shortcut list and the mouse gestures by a search text. The definitions are grouped
 * once, when the module loads, while titles, labels and chords are worked out anew in each search,
 * so that they follow the translation function and bindings passed in.
 */
import type { TranslateFn } from '#studio/i18n/language.tsx';
import type { ShortcutBindings } from '#studio/state/shortcuts/bindings.ts';
import { formatChord } from '#studio/state/shortcuts/chords.ts';
import { MOUSE_BINDINGS, SHORTCUT_DEFINITIONS, type ShortcutDefinition } from '#studio/state/shortcuts/definitions.ts';

/**
 * The Set keeps the order in which the group keys first appear. Each group has at least one
 * action, which findShortcuts relies on when it reads actions[0].
 */
const GROUPS = [...new Set(SHORTCUT_DEFINITIONS.map(({ groupKey }) => groupKey))].map((key) =>
  SHORTCUT_DEFINITIONS.filter(({ groupKey }) => groupKey === key),
);

export const labelOf = (t: TranslateFn, { labelKey, labelDefault }: ShortcutDefinition): string =>
  t(labelKey, labelDefault);

/** Finds actions by their group, label, id or displayed chords, and mouse gestures by their texts. */
export function findShortcuts(query: string, bindings: ShortcutBindings, t: TranslateFn) {
  // A blank query becomes an empty text, which is part of every text, so the whole list is
  // returned.
  const wanted = query.trim().toLowerCase();
  const matches = (...texts: string[]) => texts.some((text) => text.toLowerCase().includes(wanted));
  const chordsOf = (id: string) => (bindings[id] ?? []).map((chord) => formatChord(chord)).join(' ');
  const groups = GROUPS.map((actions) => {
    const title = t(actions[0]!.groupKey, actions[0]!.groupDefault);
    // A match in the title keeps all actions of that group.
    return {
      title,
      actions: actions.filter((action) => matches(title, labelOf(t, action), chordsOf(action.id), action.id)),
    };
  });
  const gestures = MOUSE_BINDINGS.map(({ labelKey, labelDefault, gestureKey, gestureDefault }) => ({
    label: t(labelKey, labelDefault),
    gesture: t(gestureKey, gestureDefault),
  }));
  return {
    groups: groups.filter(({ actions }) => actions.length > 0),
    gestures: gestures.filter(({ label, gesture }) => matches(label, gesture)),
  };
}
