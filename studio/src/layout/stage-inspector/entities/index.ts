export * from './StageEntityIcon.tsx';
export * from './entityOrder.ts';
export * from './bootActions.ts';
export * from './styleClipboard.ts';
