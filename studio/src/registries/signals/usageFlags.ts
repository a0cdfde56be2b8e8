/*
 * Keeps a group of usage flags in one store, where each starts false and can only be switched to
 * true. The tracker's methods all go through mark, and the hook hands the whole record to
 * components.
 */
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';

const trackerState = createSignalStore({
  switchedModuleTarget: false,
  playedFromNode: false,
  usedViewportReload: false,
  usedViewportBackground: false,
  usedSimulatorReload: false,
  usedChapterListConfig: false,
  usedEscapeDialogSelect: false,
  usedHudSizeSelect: false,
  usedOfficialInspect: false,
});

/**
 * Derived from the initial record, so a flag added there can be marked at once, and a misspelled
 * name fails type checking.
 */
type UsageFlag = keyof ReturnType<typeof trackerState.get>;

function mark(flag: UsageFlag): void {
  // A flag already set returns the same object, so repeated marks create no new record.
  trackerState.set((flags) => (flags[flag] ? flags : { ...flags, [flag]: true }));
}

/** What the author has tried since the page was loaded. Each flag ends one onboarding hint. */
export const moduleInspectorTracker = {
  markModuleTargetSwitched: () => mark('switchedModuleTarget'),
  markPlayedFromNode: () => mark('playedFromNode'),
  markViewportReloaded: () => mark('usedViewportReload'),
  markViewportBackgroundSwitched: () => mark('usedViewportBackground'),
  markSimulatorReloaded: () => mark('usedSimulatorReload'),
  markChapterListConfigUsed: () => mark('usedChapterListConfig'),
  markEscapeDialogSelected: () => mark('usedEscapeDialogSelect'),
  markHudSizeSelected: () => mark('usedHudSizeSelect'),
  markOfficialInspectUsed: () => mark('usedOfficialInspect'),
};

export const useModuleInspectorHintContext = () => useSignalStore(trackerState);
