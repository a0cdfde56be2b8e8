export * from './layers.ts';
export { clampPos, readStoredPos } from './position.ts';
export * from './DialogWindow.tsx';
export * from './ConfirmDialog.tsx';
