export * from './layers.ts';
export { clampPos } from './position.ts';
export * from './DialogWindow.tsx';
export * from './ConfirmDialog.tsx';
