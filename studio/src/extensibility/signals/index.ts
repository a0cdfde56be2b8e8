export * from './signalStore.ts';
