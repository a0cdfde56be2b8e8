export * from './HostControlRenderer.tsx';
export * from './ActionButtonsControl.tsx';
export * from './pickers.tsx';
export * from './hudButtonStyle.ts';
export * from './HudButtonStyleHost.tsx';
export * from './builtinActions.ts';
export * from './builtin.tsx';
