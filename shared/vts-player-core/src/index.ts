export * from './endings/index.ts';
export * from './starchart/index.ts';
export * from './blueprint/index.ts';
export * from './clock/index.ts';
export * from './engine/index.ts';
export * from './flow-glow/index.ts';
export * from './stage/index.ts';
