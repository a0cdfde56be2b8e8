export * from './devState.ts';
export * from './registry.ts';
export * from './consent.ts';
