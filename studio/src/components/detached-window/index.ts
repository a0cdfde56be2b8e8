export * from './windows.ts';
export { settleMedia } from './scroll.ts';
export * from './DetachedWindowPortal.tsx';
