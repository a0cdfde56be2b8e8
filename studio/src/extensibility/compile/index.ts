export * from './modulePaths.ts';
export * from './dependencyLock.ts';
export * from './schemaReader.ts';
export * from './bundleGuards.ts';
export * from './storyGraph.ts';
