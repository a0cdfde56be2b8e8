import { NodeInspectorPanel } from '#studio/layout/inspector/node-pane/index.ts';

/** The inspector of whatever the viewport shows. */
export function InspectorPanelWrapper() {
  return <NodeInspectorPanel />;
}
