export * from './flexQueue.ts';
export * from './NodeFlexLayer.tsx';
export * from './softCulling.tsx';
