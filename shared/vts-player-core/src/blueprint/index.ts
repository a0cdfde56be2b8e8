export * from './childOrder.ts';
export { collectRewindEdgeKeys, type LayoutEdge } from './graph.ts';
export * from './layoutBlueprintNodes.ts';
export * from './layoutNodes.ts';
export * from './nodeSize.ts';
