export * from './layoutCalculator.ts';
export * from './scrollGraph.ts';
