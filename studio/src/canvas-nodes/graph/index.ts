export * from './CustomEdge.tsx';
export * from './model.ts';
export * from './redraw.ts';
