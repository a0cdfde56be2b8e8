/*
 * Runs the right sidebar: which panel is open, whether focus mode hides it, and whether the
 * assistant sits in the sidebar or in its own window. Clicks and requests from elsewhere change
 * the active panel, which `useActivePanel` also stores. Other panels render directly inside the
 * shell. The assistant is rendered beside the shell through a portal, which gets the sidebar's
 * slot as its inline place, so it can stay open in its window while another panel is active.
 */
import { useState } from 'react';
import { DetachedWindowPortal } from '#studio/components/detached-window/DetachedWindowPortal.tsx';
import { ViewBoundary } from '#studio/components/ViewBoundary.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { readStoredText, storeText } from '#studio/platform/storedText.ts';
import { panelRegistry } from '#studio/registries/registries.ts';
import { useRegistry } from '#studio/registries/Registry.ts';
import { agentPanelDetachTracker } from '#studio/registries/signals/trackers.ts';
import type { PanelDescriptor } from '#studio/registries/views.ts';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { exitFocusMode, useView } from '#studio/state/view/viewState.ts';
import { AGENT_PANEL_ID, AGENT_SIDEBAR_STORAGE_KEY } from '../frame.tsx';
import { toActivityItems, usePanelRequest, useWorkContext } from './panels.ts';
import { SidebarShell } from './SidebarShell.tsx';

/**
 * Stored when the author closes the sidebar. It differs from having nothing stored, in which case
 * the first panel opens.
 */
const NO_PANEL = 'none';

/** The right sidebar, with the AI assistant and panels of extensions. The assistant can move into its own window. */
export function AgentSidebar() {
  const { projectRoot } = useOpenWork();
  // Focus mode only collapses the sidebar. The active panel stays chosen and is there again
  // afterwards.
  const forcedCollapse = useView((view) => view.focusMode);
  const { t } = useLanguage();
  const panels = useRegistry(panelRegistry)
    .getAll()
    .filter(({ side }) => side === 'right');
  const [activeId, activate] = useActivePanel(panels);
  const [isDetached, setDetached] = useState(false);
  // State and not a ref, because the portal needs another render once the slot element exists. It
  // returns to null when the slot is unmounted.
  const [dock, setDock] = useState<HTMLElement | null>(null);
  // What the panels themselves receive. `withWork` adds the work's data, but just for building the
  // buttons.
  const context = { isStageMode: useView((view) => view.viewportTab === 'stage') };
  const withWork = { ...useWorkContext(panels), ...context };

  // Opening the assistant also brings it back from its own window. Closing that window uses this
  // too.
  const open = (id: string) => {
    if (id === AGENT_PANEL_ID) setDetached(false);
    activate(id);
  };
  // A request without a panel id opens the assistant. It also ends focus mode, which would
  // otherwise keep the panel hidden.
  usePanelRequest('vts:open-right-panel', (panelId = AGENT_PANEL_ID) => {
    open(panelId);
    exitFocusMode();
  });
  // In focus mode a click shows the panel and never closes it. Otherwise a click on the active
  // panel closes it, except for a detached assistant, which is docked again. Any other click opens
  // the panel.
  const pick = (id: string) => {
    if (forcedCollapse) {
      activate(id);
      exitFocusMode();
    } else if (id === activeId && !(id === AGENT_PANEL_ID && isDetached)) activate(null);
    else open(id);
  };

  const isAgentActive = activeId === AGENT_PANEL_ID;
  const Panel = panels.find(({ id }) => id === activeId)?.render;
  // Looked up apart from the active panel, since a detached assistant must be rendered while
  // another panel is active.
  const Agent = panels.find(({ id }) => id === AGENT_PANEL_ID)?.render;
  const detach = () => {
    setDetached(true);
    agentPanelDetachTracker.markDetached();
  };
  return (
    <>
      <SidebarShell
        side="right"
        items={toActivityItems(panels, withWork, t)}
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

/** Remembers the active panel from one start to the next. If it no longer exists, the first panel is active. */
function useActivePanel(panels: readonly PanelDescriptor[]): [string | null, (id: string | null) => void] {
  // Read from storage only on the first render, through the initializer. After that the state
  // leads.
  const [chosen, choose] = useState(() => readStoredText(AGENT_SIDEBAR_STORAGE_KEY));
  // If the stored id is not registered, the first panel is used but the choice is neither changed
  // nor overwritten. Should that panel be registered later, it becomes active.
  const isThere = chosen === NO_PANEL || panels.some(({ id }) => id === chosen);
  const active = isThere ? chosen : panels[0]?.id;
  const activate = (id: string | null) => {
    choose(id ?? NO_PANEL);
    storeText(AGENT_SIDEBAR_STORAGE_KEY, id ?? NO_PANEL);
  };
  // Callers see null both for a closed sidebar and for one without panels, so the stored word
  // `none` stays inside this hook.
  return [!active || active === NO_PANEL ? null : active, activate];
}
