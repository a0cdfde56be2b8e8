export * from './ploq/reading.ts';
