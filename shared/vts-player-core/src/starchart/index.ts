export * from './layoutCalculator.ts';
export * from './scrollGraph.ts';
export * from './chartLayout.ts';
