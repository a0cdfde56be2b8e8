import { useEffect } from 'react';
import type { PloqSnapshot } from '#schema';
import { isInNotice } from '#studio/components/notice.tsx';
import { type OpenWork, useOpenWork } from '../document/openWork.ts';
import { type ProjectSaveController, projectSaveController } from './saveController.ts';

const TEXT_INPUT_TYPES = ['text', 'search', 'email', 'url', 'tel', 'password', 'number'];

/** Delays saves of the open work while the author types in a text field of the page. */
export function useSavesBesideTyping(): void {
  const work = useOpenWork();
  useEffect(() => bindProjectSaveInput(work, projectSaveController), [work]);
}

/**
 * Delays saves while the author is typing, and saves edits at once when the text field is left. Returns a function that
 * stops this.
 */
export function bindProjectSaveInput(work: OpenWork, controller: ProjectSaveController): (() => void) | undefined {
  const { projectRoot } = work;
  if (!projectRoot) return undefined;
  const listening = new AbortController();
  const leaving = new Set<ReturnType<typeof setTimeout>>();
  /** The work as it was when a field got the focus. */
  const baselines = new WeakMap<Element, PloqSnapshot | null>();
  let composing = false;

  const listen = (type: keyof DocumentEventMap, act: (field: Element, event: Event) => void) =>
    document.addEventListener(
      type,
      (event) => {
        const field = textTarget(event.target);
        if (field) act(field, event);
      },
      { capture: true, signal: listening.signal },
    );
  const enter = (field: Element) => void baselines.set(field, work.current);
  const type = (field: Element) => {
    if (!baselines.has(field)) enter(field);
    controller.noteInput(projectRoot, composing);
  };
  const compose = (isComposing: boolean) => (field: Element) => {
    composing = isComposing;
    type(field);
  };
  const leave = (field: Element, event: Event) => {
    composing = false;
    controller.noteInput(projectRoot);
    // The notice may offer a newer version of the story, which a save before the click would replace.
    if (isInNotice((event as FocusEvent).relatedTarget)) return;
    // Wait for the field's own handlers, which may still make the last change.
    const timer = setTimeout(() => {
      leaving.delete(timer);
      const before = baselines.get(field);
      // A failure is shown by the save status.
      if (before && work.current && work.current !== before) controller.flush(projectRoot).catch(() => undefined);
    });
    leaving.add(timer);
  };

  listen('focusin', enter);
  listen('beforeinput', type);
  listen('input', type);
  listen('compositionstart', compose(true));
  listen('compositionend', compose(false));
  listen('focusout', leave);
  const focused = textTarget(document.activeElement);
  if (focused) enter(focused);

  return () => {
    listening.abort();
    leaving.forEach(clearTimeout);
    controller.noteInput(projectRoot);
  };
}

/** Returns the text field that is or contains an event's target; null if there is none. */
function textTarget(target: EventTarget | null): Element | null {
  if (!(target instanceof Element)) return null;
  if (target instanceof HTMLTextAreaElement) return target;
  if (target instanceof HTMLInputElement) return TEXT_INPUT_TYPES.includes(target.type) ? target : null;
  const editable = target.closest('[contenteditable]');
  return editable?.getAttribute('contenteditable') === 'false' ? null : editable;
}
