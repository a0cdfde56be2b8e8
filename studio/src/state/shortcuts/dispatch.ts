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

/** Gives the key to the first action in turn that can use it; without one the key goes on untouched. */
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
  // Left to the browser, it would select the texts of the whole interface.
  if (chord === 'Primary+A' && !isEditing && event.view === window) event.preventDefault();
}

/** The key belongs to a dialog, a menu or the input method. */
const isKeyOfOverlay = (event: KeyboardEvent): boolean =>
  isUnderDialog(event.view) || isComposing(event) || isMenuOpen(event);

/** The windows in which Escape stops a running task. */
const stoppableIn = new Set<Window>();

/** Has every view of that window leave Escape to the caller, wherever the author has clicked. Gives the function that ends it. */
export function reserveEscape(view: Window): () => void {
  stoppableIn.add(view);
  return () => void stoppableIn.delete(view);
}

/** What each view asks before it takes a key that was pressed anywhere in the window. */
export const isKeyOfOthers = (event: KeyboardEvent): boolean =>
  isKeyOfOverlay(event) || (event.key === 'Escape' && stoppableIn.has(event.view ?? window));

/**
 * Keys belong to the view that has the focus: a panel beside the canvas, or another window, doesn't mean the selected nodes or
 * sticker. The places that show what is selected, such as the row of a sticker, bear a mark and leave them the keys. A key that
 * removes or duplicates counts only there, or while nothing has the focus: after a click on a setting it would mean that.
 */
export function isAwayFromSelected({ target }: KeyboardEvent, changesSelected = false): boolean {
  const { ownerDocument = document, closest } = target as Partial<Element>;
  const isWithin = (places: string) => closest?.call(target, places) ?? null;
  if (ownerDocument !== document) return true;
  if (changesSelected) return !isWithin('[data-shows-selected]') && Boolean(isWithin('body > *'));
  return Boolean(isWithin('[data-own-keys], [data-shows-selected]')?.hasAttribute('data-own-keys'));
}

/** What these take of the keys. They hold no text and have no undo of their own, so the others stay shortcuts. */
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

/** A menu is used with arrows and letters that would also move or delete nodes. */
const isMenuOpen = ({ view }: KeyboardEvent): boolean => Boolean(view?.document.body.classList.contains(OPEN_CLASS));

/** In the chat, the console or a pop-out window: the author means that text, not the nodes. */
const hasSelectedText = ({ view }: KeyboardEvent): boolean => Boolean(view?.getSelection()?.toString());
