/*
 * Gathers what the hints are judged by into one context object and hands it to `ScheduledHint`,
 * which picks and renders the bubble. The values come from the shown work, the selected node, the
 * view, the panel signals and two watchers of the page. `useUsageFlags` bundles the record of used
 * features into `customData`. Both objects are memoized, so the context gets a new identity only
 * when one of its values changes.
 */
import { useMemo } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import {
  shownPanels,
  useAgentChatSearchHintContext,
  useAgentDetachHintContext,
  useConsoleHintContext,
  useSettingsHintContext,
  useStickerMentionHintContext,
} from '#studio/registries/signals/trackers.ts';
import { useModuleInspectorHintContext } from '#studio/registries/signals/usageFlags.ts';
import { useShownWork } from '#studio/state/document/openWork.ts';
import { isScene } from '#studio/state/edits/connections.ts';
import { useSelectedNode } from '#studio/state/view/selectedNode.ts';
import { useView } from '#studio/state/view/viewState.ts';
import type { HintContext } from './hints/definition.ts';
import { useAgentImageHintContext, useStageLabelHintContext } from './page.ts';
import { ScheduledHint } from './ScheduledHint.tsx';

/** Shows the workbench's onboarding hints beside what they explain. */
export function OnboardingHost() {
  const snapshot = useShownWork();
  const selectedNodeId = useSelectedNode(({ id }) => id);
  // Any selected node that isn't a scene is reported as an interaction.
  const selectedNodeType = useSelectedNode((node) => (isScene(node) ? 'scene' : 'interaction'));
  const viewportTab = useView((view) => view.viewportTab);
  const activeSidebarTab = useSignalStore(shownPanels.left);
  const isAgentPanelShown = useSignalStore(shownPanels.right) === 'builtin.panel.agent';
  const isNoticeVisible = useAgentImageHintContext();
  const hasSeenStageContextLabel = useStageLabelHintContext();
  const customData = useUsageFlags();
  // `isSimulatorOpen` is derived from `viewportTab` and so needs no entry of its own among the
  // dependencies. Any other new field must be added there too, or the hints would be judged by a
  // stale value.
  const context = useMemo<HintContext>(
    () => ({
      snapshot,
      selectedNodeId,
      selectedNodeType,
      viewportTab,
      activeSidebarTab,
      isAgentPanelShown,
      isAgentImageCapabilityNoticeVisible: isNoticeVisible,
      hasSeenStageContextLabel,
      isSimulatorOpen: viewportTab === 'play',
      customData,
    }),
    [
      snapshot,
      selectedNodeId,
      selectedNodeType,
      viewportTab,
      activeSidebarTab,
      isAgentPanelShown,
      isNoticeVisible,
      hasSeenStageContextLabel,
      customData,
    ],
  );
  return <ScheduledHint context={context} userId={useAuth().user?.userId} />;
}

/**
 * The keys of the returned object are the names that hints pass to `flag`, so renaming one here
 * silently makes the tests on it false.
 */
function useUsageFlags() {
  const settingsWindowOpened = useSettingsHintContext();
  const consoleOpened = useConsoleHintContext();
  const agentPanelDetached = useAgentDetachHintContext();
  const chatSearchUsed = useAgentChatSearchHintContext();
  const stickerMentionUsed = useStickerMentionHintContext();
  // `previews` is a single dependency of the memo below, compared by identity, and its flags are
  // spread last, so they would win over an equal name above.
  const previews = useModuleInspectorHintContext();
  return useMemo(
    () => ({
      settingsWindowOpened,
      consoleOpened,
      agentPanelDetached,
      chatSearchUsed,
      stickerMentionUsed,
      ...previews,
    }),
    [settingsWindowOpened, consoleOpened, agentPanelDetached, chatSearchUsed, stickerMentionUsed, previews],
  );
}
