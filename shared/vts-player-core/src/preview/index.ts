export * from './storyRevision.ts';
export * from './previewEvents.ts';
export * from './semanticBadge.ts';
export * from './simulatorProtocol.ts';
export * from './workChanges.ts';
export * from './stagePreviewProtocol.ts';
export * from './starChartProtocol.ts';
export * from './moduleHostProtocol.ts';
