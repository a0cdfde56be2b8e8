import { useEffect } from 'react';
import type { PloqSnapshot } from '#schema';
import { type OpenWork, useOpenWork } from '../document/openWork.ts';
import { type ProjectSaveController, projectSaveController } from './saveController.ts';

const TEXT_INPUT_TYPES = ['text', 'search', 'email', 'url', 'tel', 'password', 'number'];

/** Keeps saves of the open work out of the way of typing, whichever field is typed in. */
export function useSavesBesideTyping(): void {
  const work = useOpenWork();
  useEffect(() => bindProjectSaveInput(work, projectSaveController), [work]);
}

/**
 * Keeps saves out of the way of typing: they wait for a pause in it, and what was typed is written as soon as its field is
 * left. Answers a function that ends the watch.
 */
export function bindProjectSaveInput(work: OpenWork, controller: ProjectSaveController): (() => void) | undefined {
  const { projectRoot } = work;
  if (!projectRoot) return undefined;
  const listening = new AbortController();
  const leaving = new Set<ReturnType<typeof setTimeout>>();
  /** What the work was when editing of a field began. */
  const baselines = new WeakMap<Element, PloqSnapshot | null>();
  let composing = false;

  const listen = (type: keyof DocumentEventMap, act: (field: Element) => void) =>
    document.addEventListener(
      type,
      ({ target }) => {
        const field = textTarget(target);
        if (field) act(field);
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
  const leave = (field: Element) => {
    composing = false;
    controller.noteInput(projectRoot);
    // The field's own handlers may still hand in the last change.
    const timer = setTimeout(() => {
      leaving.delete(timer);
      const before = baselines.get(field);
      // The save status tells of a failure.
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

/** The field that an event's target is or lies in; null for anything that takes no text. */
function textTarget(target: EventTarget | null): Element | null {
  if (!(target instanceof Element)) return null;
  if (target instanceof HTMLTextAreaElement) return target;
  if (target instanceof HTMLInputElement) return TEXT_INPUT_TYPES.includes(target.type) ? target : null;
  const editable = target.closest('[contenteditable]');
  return editable?.getAttribute('contenteditable') === 'false' ? null : editable;
}
