export * from './devState.ts';
export * from './registry.ts';
