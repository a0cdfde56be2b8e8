export * from './childOrder.ts';
export { collectRewindEdgeKeys } from './graph.ts';
export * from './layoutBlueprintNodes.ts';
export * from './layoutNodes.ts';
export * from './nodeSize.ts';
