export * from './capabilities.ts';
export * from './interactionNode.ts';
export * from './transpiler.ts';
