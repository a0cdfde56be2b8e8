export * from './simulator.ts';
export * from './usageFlags.ts';
export * from './agentMention.ts';
export * from './extensionState.ts';
export * from './runtimeState.ts';
