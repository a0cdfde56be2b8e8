export * from './queue.ts';
export * from './store.ts';
