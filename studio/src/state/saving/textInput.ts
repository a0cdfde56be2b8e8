import type { PloqSnapshot } from '#schema';
import type { ProjectSaveController } from './saveController.ts';

interface SaveInputBinding {
  document: Document;
  controller: ProjectSaveController;
  projectRoot: string;
  getSnapshot: () => PloqSnapshot | null;
  onError: (error: unknown) => void;
}

const TEXT_INPUT_TYPES = ['text', 'search', 'email', 'url', 'tel', 'password', 'number'];

/**
 * Keeps saves out of the way of typing: they wait for a pause in it, and what was typed is written as soon as its field is
 * left. Answers a function that ends the watch.
 */
export function bindProjectSaveInput({
  document,
  controller,
  projectRoot,
  getSnapshot,
  onError,
}: SaveInputBinding): () => void {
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
  const enter = (field: Element) => void baselines.set(field, getSnapshot());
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
      const now = getSnapshot();
      if (!before || !now || now === before) return;
      controller.schedule(projectRoot, now);
      controller.flush(projectRoot).catch(onError);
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
