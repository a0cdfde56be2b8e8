/** What the author has done since the page was loaded. Each of these actions ends an onboarding hint. */
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';

/**
 * These stores belong to the module, so their values outlive the components that read them. Code
 * here only moves them from false to true, never back.
 */
const consoleOpened = createSignalStore(false);
const settingsOpened = createSignalStore(false);
const agentDetached = createSignalStore(false);
const chatSearched = createSignalStore(false);
const stickerMentioned = createSignalStore(false);

export const consoleVisibilityTracker = {
  subscribe: consoleOpened.subscribe,
  // A getter asks the store at each read; a plain property would keep the false it had when this
  // object was built.
  get hasOpened() {
    return consoleOpened.get();
  },
  markOpened: () => consoleOpened.set(true),
};

export const settingsWindowTracker = {
  subscribe: settingsOpened.subscribe,
  get hasOpened() {
    return settingsOpened.get();
  },
  // Needs no check beforehand, since marking again leaves the value at true.
  markOpened: () => settingsOpened.set(true),
};

export const agentPanelDetachTracker = {
  subscribe: agentDetached.subscribe,
  get hasDetached() {
    return agentDetached.get();
  },
  markDetached: () => agentDetached.set(true),
};

export const agentChatSearchTracker = {
  subscribe: chatSearched.subscribe,
  get hasUsed() {
    return chatSearched.get();
  },
  markUsed: () => chatSearched.set(true),
};

/**
 * The tracker serves code outside components, and the matching hook below serves components; both
 * read the one store.
 */
export const stickerMentionTracker = {
  subscribe: stickerMentioned.subscribe,
  get hasUsed() {
    return stickerMentioned.get();
  },
  markUsed: () => stickerMentioned.set(true),
};

/**
 * True means the action has been done, so a hint that depends on it should show only while this is
 * false.
 */
export const useSettingsHintContext = (): boolean => useSignalStore(settingsOpened);
export const useConsoleHintContext = (): boolean => useSignalStore(consoleOpened);
export const useAgentDetachHintContext = (): boolean => useSignalStore(agentDetached);
export const useAgentChatSearchHintContext = (): boolean => useSignalStore(chatSearched);
export const useStickerMentionHintContext = (): boolean => useSignalStore(stickerMentioned);

/** The id of the panel that each sidebar shows now. */
export const shownPanels = {
  left: createSignalStore<string | null>(null),
  right: createSignalStore<string | null>(null),
};
