/*
 * Shows the registered panels of the right side, one at a time. Most of the work is for the
 * assistant: it is drawn through a portal, either into a slot inside the shell or into its own
 * window, while other panels are drawn in the shell directly. `useActivePanel` keeps the choice,
 * and `isDetached` says where the assistant is. Both clicks and outside requests change these two.
 */
import { useState } from 'react';
import type { PloqSnapshot } from '#schema';
import { useLanguage } from '#studio/auth/language.tsx';
import { DetachedWindowPortal } from '#studio/components/detached-window/index.ts';
import { ViewBoundary } from '#studio/components/ViewBoundary.tsx';
import { type PanelDescriptor, panelRegistry, useRegistry } from '#studio/extensibility/registries/index.ts';
import { agentPanelDetachTracker } from '#studio/settings/onboarding/trackers.ts';
import { AGENT_PANEL_ID, AGENT_SIDEBAR_STORAGE_KEY } from '../frame.tsx';
import { toActivityItems, usePanelRequest } from './panels.ts';
import { SidebarShell } from './SidebarShell.tsx';

/**
 * Stored when the user closes the sidebar, to tell that apart from having nothing stored, which
 * opens the first panel.
 */
const NO_PANEL = 'none';

export interface AgentSidebarProps {
  /** Focus mode leaves the panels' buttons alone. */
  forcedCollapse: boolean;
  onExitFocus: () => void;
  snapshot: PloqSnapshot | null;
  onUpdateSnapshot: (snapshot: PloqSnapshot) => void;
  selectedChapterIndex?: number;
  isStageMode: boolean;
  projectRoot: string | null;
}

/** The AI assistant, which can move into a window of its own, and what extensions put beside it. */
export function AgentSidebar({
  forcedCollapse,
  onExitFocus,
  snapshot,
  onUpdateSnapshot,
  selectedChapterIndex = 0,
  isStageMode,
  projectRoot,
}: AgentSidebarProps) {
  const { t } = useLanguage();
  const panels = useRegistry(panelRegistry)
    .getAll()
    .filter(({ side }) => side === 'right');
  const [activeId, activate] = useActivePanel(panels);
  const [isDetached, setDetached] = useState(false);
  // State and not a ref: the slot exists only after the shell is drawn, and setting it causes the
  // render that hands it to the portal.
  const [dock, setDock] = useState<HTMLElement | null>(null);
  const context = { snapshot, onUpdateSnapshot, selectedChapterIndex, isStageMode };

  // Opening the assistant also brings it back from its window; opening another panel leaves the
  // window alone.
  const open = (id: string) => {
    if (id === AGENT_PANEL_ID) setDetached(false);
    activate(id);
  };
  usePanelRequest('vts:open-right-panel', (panelId = AGENT_PANEL_ID) => {
    open(panelId);
    onExitFocus();
  });
  // In focus mode a click always shows the panel and never closes it, and a detached assistant
  // stays in its window. Otherwise a click on the active panel closes it, except that a detached
  // assistant is docked again.
  const pick = (id: string) => {
    if (forcedCollapse) {
      activate(id);
      onExitFocus();
    } else if (id === activeId && !(id === AGENT_PANEL_ID && isDetached)) activate(null);
    else open(id);
  };

  const isAgentActive = activeId === AGENT_PANEL_ID;
  const Panel = panels.find(({ id }) => id === activeId)?.render;
  const Agent = panels.find(({ id }) => id === AGENT_PANEL_ID)?.render;
  const detach = () => {
    setDetached(true);
    agentPanelDetachTracker.markDetached();
  };
  // The portal stands outside the shell, so a detached assistant stays mounted while another panel
  // is active or the shell is collapsed. With the assistant active but detached, the shell
  // collapses, as its slot would be empty. Only the docked assistant is given a way to detach.
  return (
    <>
      <SidebarShell
        side="right"
        items={toActivityItems(panels, context, t)}
        activeId={activeId}
        collapsed={forcedCollapse || !activeId || (isAgentActive && isDetached)}
        contentWidth={340}
        projectRoot={projectRoot}
        onPick={pick}
      >
        {isAgentActive ? (
          <div ref={setDock} className="hv-detached-inline-slot" />
        ) : (
          Panel && <Panel key={activeId} {...context} />
        )}
      </SidebarShell>
      {Agent && (isAgentActive || isDetached) && (
        <DetachedWindowPortal
          windowId="agent"
          title={t('agent_sidebar.title', 'AI 助手')}
          detached={isDetached}
          onRequestClose={() => open(AGENT_PANEL_ID)}
          inlineSlot={dock}
        >
          <ViewBoundary>
            <Agent {...context} isDetached={isDetached} {...(!isDetached && { onDetachPanel: detach })} />
          </ViewBoundary>
        </DetachedWindowPortal>
      )}
    </>
  );
}

/** Remembered from one start to the next; a panel that has gone gives way to the first. */
function useActivePanel(panels: readonly PanelDescriptor[]): [string | null, (id: string | null) => void] {
  const [chosen, choose] = useState(readStoredPanel);
  // A missing panel is replaced for display only. The stored choice stays, so the panel is active
  // again if its extension registers later.
  const isThere = chosen === NO_PANEL || panels.some(({ id }) => id === chosen);
  const active = isThere ? chosen : panels[0]?.id;
  // Sets the state before the storage, so the choice holds for this session even if it can't be
  // saved.
  const activate = (id: string | null) => {
    choose(id ?? NO_PANEL);
    try {
      localStorage.setItem(AGENT_SIDEBAR_STORAGE_KEY, id ?? NO_PANEL);
    } catch {
      // Blocked or full storage.
    }
  };
  return [!active || active === NO_PANEL ? null : active, activate];
}

/**
 * Merely reaching for the storage can throw where it is blocked; null then counts as a first
 * start.
 */
function readStoredPanel(): string | null {
  try {
    return localStorage.getItem(AGENT_SIDEBAR_STORAGE_KEY);
  } catch {
    return null;
  }
}
