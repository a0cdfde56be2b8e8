export * from './InspectorPane.tsx';
export * from './MultiNodeInspectorPane.tsx';
export * from './NodeInspectorPanel.tsx';
