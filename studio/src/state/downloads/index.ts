export * from './external.ts';
export * from './queue.ts';
export * from './store.ts';
