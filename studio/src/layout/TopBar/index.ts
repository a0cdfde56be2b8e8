export * from './TopBar.tsx';
export * from './projectOperations.ts';
