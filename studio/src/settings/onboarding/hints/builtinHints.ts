import type { HintDefinition } from './definition.ts';
import { mediaEditHints, previzHints, runtimeExportHints, sceneAudioHints } from './media.ts';
import { moduleInspectorHints } from './previews.ts';
import { stageHints } from './stage.ts';
import { templateHints } from './templates.ts';
import { agentHints, canvasHints, generalHints } from './workbench.ts';

/** The order decides between hints of one priority. */
export const BUILTIN_HINTS: readonly HintDefinition[] = [
  ...canvasHints,
  ...generalHints,
  ...templateHints,
  ...stageHints,
  ...agentHints,
  ...runtimeExportHints,
  ...mediaEditHints,
  ...sceneAudioHints,
  ...previzHints,
  ...moduleInspectorHints,
];
