export * from './credits.ts';
export * from './expansion.ts';
