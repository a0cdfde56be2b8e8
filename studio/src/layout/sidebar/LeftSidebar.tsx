/*
 * Chooses and draws one of the left panels from what is going on in the work. On each render the
 * stored route follows the current focus, the panels are filtered by a context built from that
 * route, and the route is then fitted to the panels that are left. If the result differs, it is
 * stored during the render. Clicks and requests from outside change the stored route themselves
 * and report the new panel through `onActiveTabChange`.
 */
import { useLayoutEffect, useMemo, useState } from 'react';
import { OFFICIAL_DETECTIVE_ID } from '#core';
import type { PloqSnapshot } from '#schema';
import { useLanguage } from '#studio/auth/language.tsx';
import {
  evaluateWhen,
  type PanelContext,
  type PanelDescriptor,
  panelRegistry,
  useRegistry,
} from '#studio/extensibility/registries/index.ts';
import type { ViewportTab } from '#studio/state/document/viewState.ts';
import { toActivityItems, usePanelRequest } from './panels.ts';
import {
  canShowInspector,
  followWork,
  keepListed,
  openPanel,
  shownTab,
  startRoute,
  type WorkFocus,
} from './routing.ts';
import { SidebarShell } from './SidebarShell.tsx';

/**
 * Serves both as the id of a panel and as the prefix by which `isListed` recognizes related ones.
 */
const DETECTIVE = 'builtin.panel.detective';

export interface LeftSidebarProps {
  /** Focus mode leaves the panels' buttons alone. */
  forcedCollapse: boolean;
  onExitFocus: () => void;
  forceActiveTab: string | null;
  onForceActiveTabConsumed: () => void;
  selectedNode: { id: string } | null;
  selectedNodeIds: readonly string[];
  nodeClickToken: number;
  /** The sticker selected on the stage. */
  selectedEntityId?: string | null;
  viewportTab: ViewportTab;
  projectRoot: string | null;
  snapshot: PloqSnapshot | null;
  onActiveTabChange: (panelId: string | null) => void;
  /** Everything else is for the panels. */
  [forPanels: string]: unknown;
}

/** The panels about the work. */
export function LeftSidebar(props: LeftSidebarProps) {
  const { forcedCollapse, onExitFocus, forceActiveTab, onForceActiveTabConsumed, onActiveTabChange } = props;
  const { t } = useLanguage();
  // Reduces the selection to ids and a count, so these fields stay equal when a node object is
  // replaced by a newer one with the same id.
  const focus: WorkFocus = {
    viewportTab: props.viewportTab,
    forceActiveTab,
    nodeClickToken: props.nodeClickToken,
    selectedNodeId: props.selectedNode?.id ?? null,
    selectedCount: props.selectedNodeIds.length,
    selectedEntityId: props.selectedEntityId ?? null,
  };
  const [held, setRoute] = useState(() => startRoute(focus));
  // The order of the next steps matters: the context needs the tab that is about to be shown, the
  // list needs the context, and `keepListed` needs the list. When nothing has changed, the result
  // must be the very same object as `held`, or setting the state during the render would never
  // come to rest.
  const followed = followWork(held, focus);
  const context = usePanelContext(props, focus, shownTab(followed));
  const panels = useRegistry(panelRegistry)
    .getAll()
    .filter((panel) => panel.side !== 'right' && isListed(panel, context));
  const route = keepListed(
    followed,
    panels.map(({ id }) => id),
  );
  // In the same render, so that no wrong panel is ever drawn.
  if (route !== held) setRoute(route);

  // Before the screen is painted, as the panel asked for may turn out to be missing.
  useLayoutEffect(() => {
    // By now the render has passed the forced tab to `followWork`, so the owner can clear it.
    if (forceActiveTab) onForceActiveTabConsumed();
  }, [forceActiveTab, onForceActiveTabConsumed]);

  usePanelRequest('vts:open-left-panel', (panelId) => {
    if (!panelId) return;
    // Works from the latest route, as one captured by the listener could be out of date.
    setRoute((latest) => openPanel(latest, panelId));
    onActiveTabChange(panelId);
  });

  const shown = shownTab(route);
  const pick = (id: string) => {
    // A click on the shown panel closes it. In focus mode the panel isn't visible, so the same
    // click has to bring it back.
    const activeTab = !forcedCollapse && id === shown ? null : id;
    setRoute((latest) => ({ ...latest, activeTab }));
    if (forcedCollapse) onExitFocus();
    onActiveTabChange(activeTab);
  };
  // Can be undefined, when the sidebar is closed; the shell then gets no active id and no content.
  const panel = panels.find(({ id }) => id === shown);
  const Panel = panel?.render;
  return (
    <SidebarShell
      side="left"
      items={toActivityItems(panels, context, t)}
      activeId={panel?.id}
      collapsed={forcedCollapse}
      contentWidth={340}
      projectRoot={props.projectRoot}
      onPick={pick}
    >
      {Panel && <Panel key={panel.id} {...context} />}
    </SidebarShell>
  );
}

/** Extensions and the detective workbench don't stand about in works that have no use for them. */
const isListed = ({ id, when }: PanelDescriptor, context: PanelContext): boolean =>
  !(id.startsWith(DETECTIVE) || id.startsWith('ext.')) || evaluateWhen(when, context);

/**
 * The props come first, so the flags worked out here win over props of the same name.
 * `canShowDetective` also holds while that panel is the shown one; otherwise it would drop off the
 * list while open in a work without such material.
 */
function usePanelContext(props: LeftSidebarProps, focus: WorkFocus, shown: string | null): PanelContext {
  const { snapshot, viewportTab } = props;
  // Kept between renders, because the search may go through the interactions of every chapter.
  const isDetectiveWork = useMemo(() => hasDetectiveMaterial(snapshot), [snapshot]);
  return {
    ...props,
    isStageMode: viewportTab === 'stage',
    isPlayMode: viewportTab === 'play',
    isMediaEditMode: viewportTab === 'media-edit',
    isStarMapMode: viewportTab === 'starmap',
    hasSelectedNode: Boolean(focus.selectedNodeId),
    hasSelectedEntity: Boolean(focus.selectedEntityId),
    canShowInspector: canShowInspector(focus),
    canShowDetective: shown === DETECTIVE || isDetectiveWork,
  };
}

/**
 * Looks for a prop whose category is set and isn't `item`, or an interaction that carries data of
 * the detective extension. A prop without a category doesn't count.
 */
const hasDetectiveMaterial = (work: PloqSnapshot | null): boolean =>
  Boolean(work) &&
  (work!.variables.props.some(({ category }) => category && category !== 'item') ||
    work!.chapters.some(({ interactions }) => interactions.some(({ ext }) => Boolean(ext?.[OFFICIAL_DETECTIVE_ID]))));
