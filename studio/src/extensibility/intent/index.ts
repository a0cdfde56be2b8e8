export * from './credits.ts';
export * from './expansion.ts';
export * from './backend.ts';
