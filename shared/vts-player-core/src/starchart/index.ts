export { edgeKey } from './links.ts';
export * from './layoutCalculator.ts';
export * from './scrollGraph.ts';
export * from './chartLayout.ts';
