export * from './drawing.ts';
export * from './effects.ts';
export * from './model.ts';
export * from './shapes.ts';
export * from './styleSheet.ts';
