/*
 * Gathers the operations on interaction nodes from their separate modules into one exported list:
 * timeline handles, mounted layers, older branch settings, effects and the detail query, so that
 * whoever registers them needs a single import.
 */
import type { StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { configureAdvancedOption } from './advancedOption.ts';
import { getInteractionDetails } from './details.ts';
import { updateFx, updateSceneFx } from './effects.ts';
import { configureVoiceIntent, mountLayer, setLayerConfig, unmountLayer } from './layers.ts';
import { addTimelineHandle, removeTimelineHandle, updateTimelineHandle } from './timelineHandles.ts';

export const advancedInteractionApis: StudioApiDefinition[] = [
  addTimelineHandle,
  updateTimelineHandle,
  removeTimelineHandle,
  configureVoiceIntent,
  mountLayer,
  unmountLayer,
  setLayerConfig,
  getInteractionDetails,
  configureAdvancedOption,
  updateFx,
  updateSceneFx,
];
