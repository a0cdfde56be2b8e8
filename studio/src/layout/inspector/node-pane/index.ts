export * from './InspectorPane.tsx';
export * from './MultiNodeInspectorPane.tsx';
