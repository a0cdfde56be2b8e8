/**
 * Chooses the panel of the left sidebar. The inspector opens for the selection; afterwards the earlier panel returns.
 */
import type { ViewportTab } from '#studio/state/view/viewState.ts';
import { isSavableInspectorTab } from '../frame.tsx';

const OUTLINE = 'builtin.panel.outline';
export const INSPECTOR = 'builtin.panel.inspector';

/** The state that decides which panel the sidebar shows. */
export interface WorkFocus {
  viewportTab: ViewportTab;
  /** A panel that another part of the workbench asks for. */
  forceActiveTab: string | null;
  /** Rises with every click on a node of the canvas, except with Shift, Ctrl or Command. */
  nodeClickToken: number;
  selectedNodeId: string | null;
  selectedCount: number;
  /** The sticker selected on the stage. */
  selectedEntityId: string | null;
}

export interface LeftRoute {
  /** Null once the author has hidden the panel. */
  activeTab: string | null;
  /** The panel to return to after the inspector. */
  returnTab: string | null;
  focus: WorkFocus;
}

export const startRoute = ({ nodeClickToken }: Pick<WorkFocus, 'nodeClickToken'>): LeftRoute => ({
  activeTab: OUTLINE,
  returnTab: null,
  focus: {
    viewportTab: 'blueprint',
    forceActiveTab: null,
    nodeClickToken,
    selectedNodeId: null,
    selectedCount: 0,
    selectedEntityId: null,
  },
});

/** The settings have their own window, so a request for their former panel opens the outline. */
const toPanelId = (requested: string): string => (requested === 'builtin.panel.settings' ? OUTLINE : requested);

export const openPanel = (route: LeftRoute, panelId: string): LeftRoute => ({
  ...route,
  activeTab: toPanelId(panelId),
  returnTab: null,
});

const hasSelection = ({ selectedNodeId, selectedCount }: WorkFocus): boolean =>
  Boolean(selectedNodeId) || selectedCount > 1;

export const canShowInspector = (focus: WorkFocus): boolean =>
  hasSelection(focus) || !['blueprint', 'preview'].includes(focus.viewportTab);

export function shownTab({ activeTab, returnTab, focus }: LeftRoute): string | null {
  if (focus.forceActiveTab) return toPanelId(focus.forceActiveTab);
  return activeTab === INSPECTOR && !canShowInspector(focus) ? (returnTab ?? OUTLINE) : activeTab;
}

/** Chooses the panel after a change of focus. When several rules below apply, the last one decides. */
export function followWork(route: LeftRoute, focus: WorkFocus): LeftRoute {
  const before = route.focus;
  const hasChanged = (...keys: (keyof WorkFocus)[]) => keys.some((key) => focus[key] !== before[key]);
  if (!hasChanged(...(Object.keys(focus) as (keyof WorkFocus)[]))) return route;

  const { viewportTab, forceActiveTab, nodeClickToken, selectedCount, selectedEntityId } = focus;
  const hasEntered = (tab: ViewportTab) => viewportTab === tab && before.viewportTab !== tab;
  const isOnStage = viewportTab === 'stage';
  const keepsInspector = isOnStage || viewportTab === 'media-edit';
  const shown = shownTab({ ...route, focus });
  let { activeTab, returnTab } = route;
  const goBack = () => {
    activeTab = returnTab ?? OUTLINE;
    returnTab = null;
  };
  const inspect = () => {
    if (isSavableInspectorTab(shown)) returnTab = shown;
    activeTab = INSPECTOR;
  };

  if (forceActiveTab && hasChanged('forceActiveTab')) ({ activeTab, returnTab } = openPanel(route, forceActiveTab));
  if (hasEntered('stage') || (isOnStage && selectedEntityId && hasChanged('selectedEntityId'))) activeTab = INSPECTOR;
  if (hasEntered('play')) inspect();
  else if (
    hasChanged('viewportTab', 'selectedNodeId', 'forceActiveTab') &&
    shown === INSPECTOR &&
    !keepsInspector &&
    viewportTab !== 'play' &&
    !hasSelection(focus)
  ) {
    if (forceActiveTab) returnTab = null;
    else goBack();
  }
  if (hasEntered('starmap') || hasEntered('media-edit')) activeTab = INSPECTOR;
  if (nodeClickToken && hasChanged('nodeClickToken') && !isOnStage) inspect();
  if (selectedCount > 1 && before.selectedCount <= 1 && !isOnStage && shown !== INSPECTOR) inspect();
  // Goes back only from the inspector: if the author has picked another panel meanwhile, that one stays.
  if (hasSelection(before) && !hasSelection(focus) && !keepsInspector && activeTab === INSPECTOR) goBack();
  return { activeTab, returnTab, focus };
}

/** Replaces the shown panel if it is no longer listed, as when its extension was removed. */
export function keepListed(route: LeftRoute, listedIds: readonly string[]): LeftRoute {
  const shown = shownTab(route);
  if (shown === null || listedIds.includes(shown)) return route;
  const { selectedNodeId, viewportTab } = route.focus;
  const wantsInspector = Boolean(selectedNodeId) || viewportTab === 'stage' || viewportTab === 'play';
  const activeTab = wantsInspector && listedIds.includes(INSPECTOR) ? INSPECTOR : (listedIds[0] ?? OUTLINE);
  return activeTab === route.activeTab ? route : { ...route, activeTab };
}
