/*
 * Turns key presses into actions. Views register handlers through `useShortcut`; the provider
 * listens for keydown in the main window and the detached ones, and passes each event to
 * `dispatchShortcut` with the chord index, the read-only flag and the handlers. The chords
 * themselves live in `ShortcutLayers`, whose state the provider subscribes to and shares through
 * the context, together with the functions that change it.
 */
import { createContext, type ReactNode, useContext, useEffect, useEffectEvent, useMemo, useState } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import { subscribeDetachedWindows } from '#studio/components/detached-window/windows.ts';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { buildChordIndex, findConflicts, type ShortcutBindings, type ShortcutOverrides } from './bindings.ts';
import { formatChord } from './chords.ts';
import { DEFINITION_BY_ID, type ShortcutDefinition } from './definitions.ts';
import { dispatchShortcut, type ShortcutHandlerEntry } from './dispatch.ts';
import { ShortcutLayers } from './layers.ts';

export interface ShortcutContextValue {
  bindings: ShortcutBindings;
  /** True once the loading of a signed-in user's chords has ended, with or without success. */
  loaded: boolean;
  syncError: string | null;
  syncEnabled: boolean;
  setSyncEnabled: (isEnabled: boolean) => void;
  rebind: (actionId: string, chords: readonly string[]) => void;
  resetAction: (actionId: string) => void;
  resetAll: () => void;
  isCustomized: (actionId: string) => boolean;
  findConflicts: (chord: string, actionId: string) => ShortcutDefinition[];
  readOnly: boolean;
  setReadOnly: (isReadOnly: boolean) => void;
  isAdmin: boolean;
  siteOverrides: ShortcutOverrides;
  rebindSite: (actionId: string, chords: readonly string[]) => void;
  resetSiteAction: (actionId: string) => void;
  /** Registers an action's handler and returns the function that removes it. The last handler of an action counts. */
  registerHandler: (actionId: string, entry: ShortcutHandlerEntry) => () => void;
}

const nothing = () => undefined;

/**
 * What components see outside a provider: no bindings, and functions that do nothing, so the hooks
 * below work there without a check.
 */
const DEFAULT_SHORTCUT_VALUE: ShortcutContextValue = {
  bindings: {},
  loaded: false,
  syncError: null,
  syncEnabled: true,
  setSyncEnabled: nothing,
  rebind: nothing,
  resetAction: nothing,
  resetAll: nothing,
  isCustomized: () => false,
  findConflicts: () => [],
  readOnly: false,
  setReadOnly: nothing,
  isAdmin: false,
  siteOverrides: {},
  rebindSite: nothing,
  resetSiteAction: nothing,
  registerHandler: () => nothing,
};

const ShortcutContext = createContext(DEFAULT_SHORTCUT_VALUE);

export const useShortcutContext = (): ShortcutContextValue => useContext(ShortcutContext);

/** Runs the page's keyboard actions with the user's bindings. */
export function ShortcutProvider({ children }: { children: ReactNode }) {
  const { user } = useAuth();
  const userId = user?.userId ?? null;
  const [layers] = useState(() => new ShortcutLayers());
  // Kept in a map outside the React state, so registering a handler renders nothing, and a key
  // press finds the entries of that moment.
  const [handlers] = useState(createHandlers);
  const [readOnly, setReadOnly] = useState(false);
  const state = useSignalStore(layers.state);
  // Built again only when the bindings change, since each key press uses it.
  const index = useMemo(() => buildChordIndex(state.bindings), [state.bindings]);

  // `void` keeps React from taking the return value for a cleanup. The next effect does the
  // opposite: what it returns is its cleanup, run when the user changes.
  useEffect(() => void layers.loadFor(userId), [layers, userId]);
  useEffect(() => layers.followOtherWindows(userId), [layers, userId]);

  // Sees the `index` and `readOnly` of the latest render, so the window listeners needn't be
  // replaced when these change.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) =>
    dispatchShortcut(event, { index, readOnly }, handlers.entries),
  );
  useEffect(() => {
    // One function for the whole life of the effect. Removing a listener, and ignoring a second
    // one, both depend on it being the same function.
    const listener = (event: KeyboardEvent) => onKeyDown(event);
    let listening: Window[] = [];
    // Windows that are still open keep their listener: adding the same listener again has no effect.
    const listenTo = (windows: Window[]) => {
      // When the list goes from main and A to main and B, A loses its listener, B gets one and
      // main keeps its own.
      for (const view of listening) if (!windows.includes(view)) view.removeEventListener('keydown', listener);
      for (const view of windows) view.addEventListener('keydown', listener);
      listening = windows;
    };
    const unsubscribe = subscribeDetachedWindows((detached) => listenTo([window, ...detached]));
    return () => {
      unsubscribe();
      // An empty list takes the listener from each window, the main one included.
      listenTo([]);
    };
  }, []);

  const value = useMemo<ShortcutContextValue>(() => {
    // The raw overrides stay out of the context; `isCustomized` answers from them.
    const { overrides, ...shown } = state;
    return {
      ...shown,
      setSyncEnabled: layers.setSyncEnabled,
      rebind: layers.rebind,
      resetAction: layers.resetAction,
      resetAll: layers.resetAll,
      // An action with an empty list counts as customized too: its keys were removed on purpose.
      isCustomized: (actionId) => Object.hasOwn(overrides, actionId),
      findConflicts: (chord, actionId) => findConflicts(index, chord, actionId),
      readOnly,
      setReadOnly,
      isAdmin: user?.isAdmin === true,
      rebindSite: layers.rebindSite,
      resetSiteAction: layers.resetSiteAction,
      registerHandler: handlers.register,
    };
  }, [state, layers, handlers, index, readOnly, user?.isAdmin]);
  return <ShortcutContext value={value}>{children}</ShortcutContext>;
}

function createHandlers() {
  const entries = new Map<string, ShortcutHandlerEntry>();
  const register: ShortcutContextValue['registerHandler'] = (actionId, entry) => {
    entries.set(actionId, entry);
    return () => {
      // When view B has replaced the handler of view A, the unmounting of A must not remove B's.
      // The replaced entry isn't restored when B goes.
      if (entries.get(actionId) === entry) entries.delete(actionId);
    };
  };
  return { entries, register };
}

/** Handles an action while the calling view is mounted. */
export function useShortcut(actionId: string, handler: () => void, { enabled = true } = {}): void {
  const { registerHandler } = useShortcutContext();
  // Lets the handler change with each render without a new registration, which would move this
  // view to the last place and so make its handler the one that counts.
  const latest = useEffectEvent(handler);
  useEffect(
    () => registerHandler(actionId, { enabled, handler: () => latest() }),
    [registerHandler, actionId, enabled],
  );
}

/** Keeps actions from changing the work while `isReadOnly` is true. */
export function useShortcutReadOnly(isReadOnly: boolean): void {
  const { setReadOnly } = useShortcutContext();
  useEffect(() => setReadOnly(isReadOnly), [setReadOnly, isReadOnly]);
}

/** Returns the action's first chord as the platform's menus write it; empty if the action has none. */
export function useShortcutLabel(actionId: string): string {
  // The built-in chord fills in only where the bindings lack the action, as outside a provider. An
  // action whose keys were removed has an empty list, which stays and gives an empty label.
  const chords = useShortcutContext().bindings[actionId] ?? DEFINITION_BY_ID.get(actionId)?.defaultChords;
  return formatChord(chords?.[0] ?? '');
}
