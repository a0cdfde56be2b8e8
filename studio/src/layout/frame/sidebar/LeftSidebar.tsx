/*
 * Decides at each render which registered panel to draw, and hands it to `SidebarShell` with the
 * list of buttons. The view state is gathered into a `WorkFocus`, from which `followWork` derives
 * a new route. The panel of that route feeds the context in which `when` clauses filter the list,
 * and `keepListed` comes last because it needs the filtered ids. Button clicks and window events
 * change the same route, so the next change of focus starts from the author's choice.
 */
import { useLayoutEffect, useState } from 'react';
import { OFFICIAL_DETECTIVE_ID } from '#core';
import type { PloqSnapshot } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { panelRegistry } from '#studio/registries/registries.ts';
import { useRegistry } from '#studio/registries/Registry.ts';
import type { PanelContext, PanelDescriptor } from '#studio/registries/views.ts';
import { evaluateWhen } from '#studio/registries/when.ts';
import { useOpenWork, useWork } from '#studio/state/document/openWork.ts';
import { handleLeftActiveTabChange } from '#studio/state/view/navigation.ts';
import { useRenderTarget } from '#studio/state/view/renderTarget.ts';
import { useSelectedNode } from '#studio/state/view/selectedNode.ts';
import { exitFocusMode, setView, useView } from '#studio/state/view/viewState.ts';
import { toActivityItems, usePanelRequest, useWorkContext } from './panels.ts';
import {
  canShowInspector,
  followWork,
  INSPECTOR,
  keepListed,
  openPanel,
  shownTab,
  startRoute,
  type WorkFocus,
} from './routing.ts';
import { SidebarShell } from './SidebarShell.tsx';

const DETECTIVE = 'builtin.panel.detective';

/** The left sidebar, with the panels about the work. */
export function LeftSidebar() {
  const { t } = useLanguage();
  const { projectRoot } = useOpenWork();
  const forcedCollapse = useView((view) => view.focusMode);
  const forceActiveTab = useView((view) => view.forceLeftTab);
  // `followWork` compares these fields with `!==`, so a missing node id becomes null as in
  // `startRoute`; undefined would count as a change.
  const focus: WorkFocus = {
    viewportTab: useView((view) => view.viewportTab),
    forceActiveTab,
    nodeClickToken: useView((view) => view.nodeClickToken),
    selectedNodeId: useSelectedNode(({ id }) => id) ?? null,
    selectedCount: useView((view) => view.selectedNodeIds.length),
    selectedEntityId: useView((view) => view.selectedEntityId),
  };
  // Takes over the click token, so that clicks from before mounting don't count. The other fields
  // start at defaults, so what is already there counts as new: if mounted while playing, the first
  // render opens the inspector.
  const [held, setRoute] = useState(() => startRoute(focus));
  const followed = followWork(held, focus);
  // Uses the panel from before `keepListed`: a requested detective panel must count as shown to
  // get into the list at all.
  const context = usePanelContext(focus, shownTab(followed));
  const registered = useRegistry(panelRegistry)
    .getAll()
    .filter(({ side }) => side !== 'right');
  const withWork = { ...useWorkContext(registered), ...context };
  const panels = registered.filter((panel) => isListed(panel, withWork));
  // If the focus is the same and the panel is listed, both functions return the held route itself,
  // which ends the repeated rendering.
  const route = keepListed(
    followed,
    panels.map(({ id }) => id),
  );
  // The route is set during the render, so that a wrong panel is never drawn.
  if (route !== held) setRoute(route);

  // Clears the request before the screen is painted: a request for a missing panel would show no panel.
  useLayoutEffect(() => {
    if (forceActiveTab) setView({ forceLeftTab: null });
  }, [forceActiveTab]);

  usePanelRequest('vts:open-left-panel', (panelId) => {
    if (!panelId) return;
    setRoute((latest) => openPanel(latest, panelId));
    handleLeftActiveTabChange(panelId);
  });

  const shown = shownTab(route);
  const pick = (id: string) => {
    // Compares with the panel on screen, not with `activeTab`, which may be an inspector that
    // can't be shown now. A click on the shown outline's button hides it, but in focus mode the
    // same click brings it back.
    const activeTab = !forcedCollapse && id === shown ? null : id;
    setRoute((latest) => ({ ...latest, activeTab }));
    if (forcedCollapse) exitFocusMode();
    handleLeftActiveTabChange(activeTab);
  };
  const panel = panels.find(({ id }) => id === shown);
  const Panel = panel?.render;
  return (
    <SidebarShell
      side="left"
      items={toActivityItems(panels, withWork, t)}
      activeId={panel?.id}
      collapsed={forcedCollapse}
      contentWidth={340}
      projectRoot={projectRoot}
      isOfCanvas={panel?.id === INSPECTOR}
      onPick={pick}
    >
      {Panel && <Panel key={panel.id} {...context} />}
    </SidebarShell>
  );
}

/**
 * Whether a panel has a button. An extension's panel is hidden if its `when` clause is false, as is the detective
 * workbench. Other panels are greyed out then.
 */
const isListed = ({ id, when }: PanelDescriptor, context: PanelContext): boolean =>
  !(id.startsWith(DETECTIVE) || id.startsWith('ext.')) || evaluateWhen(when, context);

/** State that `when` clauses of panels can test, besides what `useWorkContext` returns. */
function usePanelContext(focus: WorkFocus, shown: string | null): PanelContext {
  const { viewportTab } = focus;
  const isDetectiveWork = useWork(hasDetectiveMaterial) ?? false;
  return {
    viewportTab,
    isStageMode: viewportTab === 'stage',
    isPlayMode: viewportTab === 'play',
    isMediaEditMode: viewportTab === 'media-edit',
    isStarMapMode: viewportTab === 'starmap',
    renderTarget: useRenderTarget().target,
    hasSelectedNode: Boolean(focus.selectedNodeId),
    hasSelectedEntity: Boolean(focus.selectedEntityId),
    canShowInspector: canShowInspector(focus),
    canShowDetective: shown === DETECTIVE || isDetectiveWork,
  };
}

/**
 * A prop counts if it has a category other than 'item'; a missing or empty category doesn't.
 * Otherwise one interaction with an entry under the detective id is enough.
 */
const hasDetectiveMaterial = ({ variables, chapters }: PloqSnapshot): boolean =>
  variables.props.some(({ category }) => category && category !== 'item') ||
  chapters.some(({ interactions }) => interactions.some(({ ext }) => Boolean(ext?.[OFFICIAL_DETECTIVE_ID])));
