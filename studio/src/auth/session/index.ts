export * from './context.ts';
export * from './userStorage.ts';
