export * from './connections.ts';
export * from './CustomEdge.tsx';
export * from './endExits.ts';
export * from './model.ts';
export * from './redraw.ts';
