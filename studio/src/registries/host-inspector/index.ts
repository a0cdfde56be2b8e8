export * from './registry.ts';
export * from './hostContext.ts';
