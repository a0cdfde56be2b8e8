/** Every built-in tool operation, in the order in which outside clients see them. */
import type { StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { StudioApiRegistry, type StudioApiRegistryImpl } from './registry.ts';

export const ALL_CORE_APIS: readonly StudioApiDefinition[] = [
  // The story and its files
  // Playing and previewing
  // Code and help
  // Look, sound and stages
  // Selling and shipping
];

export function registerAllCoreApis(): StudioApiRegistryImpl {
  StudioApiRegistry.clear();
  StudioApiRegistry.registerBatch(ALL_CORE_APIS);
  return StudioApiRegistry;
}
