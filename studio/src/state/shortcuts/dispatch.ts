import { isUnderDialog } from '#studio/components/dialog/layers.ts';
import { OPEN_CLASS } from '#studio/components/dropdown/popupLayer.ts';
import { isComposing } from '#studio/components/keyboard.ts';
import type { ChordIndex } from './bindings.ts';
import { chordFromEvent } from './chords.ts';
import { actsOnNodes } from './definitions.ts';

export interface ShortcutHandlerEntry {
  handler: () => void;
  enabled: boolean;
}

export interface DispatchState {
  index: ChordIndex;
  readOnly: boolean;
}

/** Runs the first action bound to the key that is possible now. If there is none, the browser handles the key. */
export function dispatchShortcut(
  event: KeyboardEvent,
  { index, readOnly }: DispatchState,
  handlers: ReadonlyMap<string, ShortcutHandlerEntry>,
): void {
  if (isKeyOfOthers(event)) return;
  const chord = chordFromEvent(event) ?? '';
  const candidates = index.get(chord) ?? [];
  const isEditing = isKeyOfField(event);
  for (const definition of candidates) {
    const { id, allowInInput, writesProject } = definition;
    const entry = handlers.get(id);
    if (!entry?.enabled || (isEditing && !allowInInput) || (writesProject && readOnly)) continue;
    if (actsOnNodes(definition) && isAwayFromSelected(event, definition.changesSelected)) continue;
    if (id === 'canvas.copy' && hasSelectedText(event)) continue;
    event.preventDefault();
    event.stopPropagation();
    entry.handler();
    return;
  }
  // The browser would select the text of the whole interface.
  if (chord === 'Primary+A' && !isEditing && event.view === window) event.preventDefault();
}

/** Whether the key belongs to a dialog, a menu or the input method. */
const isKeyOfOverlay = (event: KeyboardEvent): boolean =>
  isUnderDialog(event.view) || isComposing(event) || isMenuOpen(event);

/** The windows in which Escape stops a running task. */
const stoppableIn = new Set<Window>();

/**
 * Reserves Escape in a window for the caller: views that check `isKeyOfOthers` ignore the key there. Returns the
 * function that releases it.
 */
export function reserveEscape(view: Window): () => void {
  stoppableIn.add(view);
  return () => void stoppableIn.delete(view);
}

/**
 * Whether a key isn't meant for views: it belongs to a dialog, a menu or the input method, or stops a running task.
 * Views that listen to the whole window should check this first.
 */
export const isKeyOfOthers = (event: KeyboardEvent): boolean =>
  isKeyOfOverlay(event) || (event.key === 'Escape' && stoppableIn.has(event.view ?? window));

/**
 * Whether a key belongs to the focused view or window, and not to the selected nodes or sticker. Views with
 * `data-own-keys` keep all keys, and views with `data-shows-selected` none. Other views, also a `data-canvas-keys` one
 * within `data-own-keys`, keep only keys that remove or duplicate (`changesSelected`): Delete after a click on a setting
 * must not remove the node.
 */
export function isAwayFromSelected({ target }: KeyboardEvent, changesSelected = false): boolean {
  const { ownerDocument = document, closest } = target as Partial<Element>;
  const isWithin = (places: string) => closest?.call(target, places) ?? null;
  if (ownerDocument !== document) return true;
  if (changesSelected) return !isWithin('[data-shows-selected]') && Boolean(isWithin('body > *'));
  return Boolean(isWithin('[data-own-keys], [data-shows-selected], [data-canvas-keys]')?.hasAttribute('data-own-keys'));
}

/** The keys that these controls use themselves. All others stay shortcuts, since the controls hold no text. */
const KEYS_OF_CONTROLS: Readonly<Record<string, RegExp>> = {
  range: /^(?:Arrow|Page|Home|End)/,
  checkbox: /^ $/,
  radio: /^(?:Arrow| $)/,
};

export function isKeyOfField({ target, key }: Pick<KeyboardEvent, 'target' | 'key'>): boolean {
  return isField(target) && (KEYS_OF_CONTROLS[(target as HTMLInputElement).type]?.test(key) ?? true);
}

function isField(target: EventTarget | null): boolean {
  const { tagName, isContentEditable, getAttribute } = (target ?? {}) as Partial<HTMLElement>;
  return (
    Boolean(isContentEditable) ||
    /^(?:input|textarea|select)$/i.test(tagName ?? '') ||
    getAttribute?.call(target, 'role') === 'textbox'
  );
}

/** Whether a menu is open. Its arrow and letter keys must not move or delete nodes too. */
const isMenuOpen = ({ view }: KeyboardEvent): boolean => Boolean(view?.document.body.classList.contains(OPEN_CLASS));

/** Whether text is selected, such as in the chat or the console. Copying then means this text, not the nodes. */
const hasSelectedText = ({ view }: KeyboardEvent): boolean => Boolean(view?.getSelection()?.toString());
