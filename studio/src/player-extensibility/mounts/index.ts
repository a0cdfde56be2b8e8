export * from './slots.ts';
export * from './configFields.ts';
export * from './viewConfig.ts';
export * from './nodeMounts.ts';
export * from './occupancy.ts';
export * from './planning.ts';
export * from './managed.ts';
export * as RuntimeExtensionService from './runtimeExtensionService.ts';
export * from './useExtensionViewMounts.ts';
