/** The state of the layout dialog. Each field subscribes to its own value, so that a change redraws little. */
import { createContext, use, useSyncExternalStore } from 'react';
import type { InteractionLayout } from '#schema';
import { type TextValues, useLanguage } from '#studio/i18n/language.tsx';
import { createSignalStore } from '#studio/platform/signalStore.ts';

/** A branch's layout has only fields that the author set. */
export type LayoutPatch = Partial<InteractionLayout>;

const SEND_DELAY_MS = 150;

/** Creates the state. Changes show at once and are sent to the work in batches. */
export function createLayoutDraft(layout: LayoutPatch, send: (patch: LayoutPatch) => void) {
  const store = createSignalStore(layout);
  let pending: LayoutPatch | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isOpen = false;

  const flush = () => {
    clearTimeout(timer);
    const patch = pending;
    pending = undefined;
    if (patch) send(patch);
  };
  return {
    get: store.get,
    subscribe: store.subscribe,
    update: (patch: LayoutPatch) => {
      store.set((shown) => ({ ...shown, ...patch }));
      pending = { ...pending, ...patch };
      clearTimeout(timer);
      // Fields commit their last value when they unmount, after the dialog has closed. So it is sent at once.
      if (isOpen) timer = setTimeout(flush, SEND_DELAY_MS);
      else flush();
    },
    /** Opens the draft, and returns the function that closes it. */
    open: () => {
      isOpen = true;
      return () => {
        isOpen = false;
        flush();
      };
    },
  };
}

export const LayoutDraftContext = createContext<ReturnType<typeof createLayoutDraft> | null>(null);

export const useLayoutDraft = () => use(LayoutDraftContext)!;

/** Reads a part of the layout. `select` must not make a new object, else React redraws without end. */
export function useLayout<Part>(select: (layout: LayoutPatch) => Part): Part {
  const { subscribe, get } = useLayoutDraft();
  return useSyncExternalStore(subscribe, () => select(get()));
}

export type FieldOf<Value> = {
  [Name in keyof InteractionLayout]-?: InteractionLayout[Name] extends Value ? Name : never;
}[keyof InteractionLayout];

/** Reads and writes one field. The fallback shows while the field is absent, and isn't stored. */
export function useLayoutField<Value>(name: FieldOf<Value>, fallback: Value): [Value, (value: Value) => void] {
  const { update } = useLayoutDraft();
  const value = useLayout((layout) => layout[name]) as Value | undefined;
  return [value ?? fallback, (next) => update({ [name]: next })];
}

export function useLayoutText(): (key: string, fallback: string, values?: TextValues) => string {
  const { t } = useLanguage();
  return (key, fallback, values) => t(`inspector.interaction.${key}`, fallback, values);
}
