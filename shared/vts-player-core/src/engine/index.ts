export * from './conditions.ts';
export * from './effects.ts';
export * from './interactionOptions.ts';
export * from './locks.ts';
