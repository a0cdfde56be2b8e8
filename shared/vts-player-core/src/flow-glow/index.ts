export * from './drawing.ts';
export * from './effects.ts';
export { flowGlowGeometry, type FlowGlowGeometry } from './geometry.ts';
export * from './model.ts';
export * from './shapes.ts';
export * from './styleSheet.ts';
