/*
 * Chooses the inspector from the current viewport tab in the view state. Some inspectors are
 * loaded on first use, so the choice is made in an inner component below a Suspense boundary, and
 * a first load blanks this panel only.
 */
import { lazy, Suspense } from 'react';
import { NodeInspectorPanel } from '#studio/layout/inspector/node-pane/NodeInspectorPanel.tsx';
import { MediaEditPanelHost } from '#studio/layout/media-edit/panelSlot.tsx';
import { useView } from '#studio/state/view/viewState.ts';

/**
 * lazy expects a module with a default export, so the named export is wrapped into one.
 */
const RuntimeDataPanel = lazy(async () => ({
  default: (await import('#studio/layout/runtime-monitor/RuntimeDataPanel.tsx')).RuntimeDataPanel,
}));
const SkinInspector = lazy(async () => ({
  default: (await import('#studio/layout/player-shell/SkinInspector.tsx')).SkinInspector,
}));
const StageInspectorPane = lazy(async () => ({
  default: (await import('#studio/layout/stage-inspector/StageInspectorPane.tsx')).StageInspectorPane,
}));

/** The inspector that belongs to the current viewport tab. */
export function InspectorPanelWrapper() {
  return (
    <Suspense>
      <TabInspector />
    </Suspense>
  );
}

/**
 * The node inspector is the fallback: it serves the "blueprint" tab and any tab that isn't named
 * here.
 */
function TabInspector() {
  const tab = useView((view) => view.viewportTab);
  if (tab === 'play') return <RuntimeDataPanel />;
  if (tab === 'media-edit') return <MediaEditPanelHost />;
  if (tab === 'stage') return <StageInspectorPane />;
  if (tab === 'starmap') return <SkinInspector />;
  return <NodeInspectorPanel />;
}
