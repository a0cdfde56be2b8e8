/** Every built-in tool operation, in the order in which outside clients see them. */
import type { StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { assetsApis } from './assets/apis.ts';
import { commercialApis } from './commercial/apis.ts';
import { docsApis } from './docs/apis.ts';
import { graphApis } from './graph/apis.ts';
import { helpApis } from './help/apis.ts';
import { projectApis } from './project/apis.ts';
import { variablesApis } from './variables/apis.ts';
import { StudioApiRegistry, type StudioApiRegistryImpl } from './registry.ts';

export const ALL_CORE_APIS: readonly StudioApiDefinition[] = [
  // The story and its files
  ...docsApis,
  ...assetsApis,
  ...graphApis,
  ...variablesApis,
  ...projectApis,
  // Playing and previewing
  // Code and help
  ...helpApis,
  // Look, sound and stages
  // Selling and shipping
  ...commercialApis,
];

export function registerAllCoreApis(): StudioApiRegistryImpl {
  StudioApiRegistry.clear();
  StudioApiRegistry.registerBatch(ALL_CORE_APIS);
  return StudioApiRegistry;
}
