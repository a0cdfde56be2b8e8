export * from './context.ts';
export * from './userStorage.ts';
export * from './sessionReplaced.ts';
export { getCurrentAuthUser } from './account.ts';
export * from './AuthProvider.tsx';
