export * from './assetReferences.ts';
export * from './buildDist.ts';
export * from './exportBundle.ts';
export type { ExportProgressEvent } from './exportProgress.ts';
export * from './extensionRelease.ts';
export * from './loadingScreen.ts';
export * from './mediaBindings.ts';
export * from './pruneGraph.ts';
export * from './videoTailPads.ts';
