/** The operations on the stages of interactions, ending cards and the loading screen. */
import type { StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { addEntity, removeEntity, setPolygonConfig, updateEntity } from './entities.ts';
import { addLocalVariable, removeLocalVariable, updateLocalVariable } from './localVariables.ts';
import { addOutput, removeOutput } from './outputs.ts';
import { configureReceiver } from './receivers.ts';
import { getStageData } from './stageData.ts';

/**
 * Each entry is a complete definition with its own id, parameters and code, so the list holds no
 * logic. A definition from a neighbouring module joins it only by being imported and added here.
 */
export const stageApis: StudioApiDefinition[] = [
  getStageData,
  addEntity,
  updateEntity,
  removeEntity,
  setPolygonConfig,
  addOutput,
  removeOutput,
  addLocalVariable,
  updateLocalVariable,
  removeLocalVariable,
  configureReceiver,
];
