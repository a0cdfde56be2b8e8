/** Every built-in tool operation, in the order in which outside clients see them. */
import type { StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { assetsApis } from './assets/apis.ts';
import { audioApis } from './audio/apis.ts';
import { codeFsApis } from './code-files/apis.ts';
import { execApis } from './commands/apis.ts';
import { commercialApis } from './commercial/apis.ts';
import { docsApis } from './docs/apis.ts';
import { debugApis } from './extensions/debugApis.ts';
import { extensionDevApis } from './extensions/devApis.ts';
import { runtimeExtensionApis } from './extensions/runtimeApis.ts';
import { graphApis } from './graph/apis.ts';
import { helpApis } from './help/apis.ts';
import { imageEditApis } from './image/apis.ts';
import { advancedInteractionApis } from './interactions/apis.ts';
import { previewApis } from './preview/apis.ts';
import { projectApis } from './project/apis.ts';
import { simulatorApis } from './simulator/apis.ts';
import { stageApis } from './stage/apis.ts';
import { themesApis } from './themes/apis.ts';
import { packagingApis } from './project/packagingApis.ts';
import { variablesApis } from './variables/apis.ts';
import { stageCaptureApis, viewApis } from './view/apis.ts';
import { StudioApiRegistry, type StudioApiRegistryImpl } from './registry.ts';

export const ALL_CORE_APIS: readonly StudioApiDefinition[] = [
  // The story and its files
  ...docsApis,
  ...assetsApis,
  ...graphApis,
  ...variablesApis,
  ...projectApis,
  // Playing and previewing
  ...simulatorApis,
  ...previewApis,
  ...debugApis,
  // Code and help
  ...codeFsApis,
  ...extensionDevApis,
  ...runtimeExtensionApis,
  ...execApis,
  ...helpApis,
  // Look, sound and stages
  ...themesApis,
  ...audioApis,
  ...stageApis,
  ...stageCaptureApis,
  ...viewApis,
  ...advancedInteractionApis,
  // Prices, pictures and shipping
  ...commercialApis,
  ...imageEditApis,
  ...packagingApis,
];

export function registerAllCoreApis(): StudioApiRegistryImpl {
  StudioApiRegistry.clear();
  StudioApiRegistry.registerBatch(ALL_CORE_APIS);
  return StudioApiRegistry;
}
