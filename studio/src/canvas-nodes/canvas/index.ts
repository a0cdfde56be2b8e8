export { Canvas } from './Canvas.tsx';
export type { CanvasProps } from './props.ts';
