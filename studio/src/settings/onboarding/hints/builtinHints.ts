import type { HintDefinition } from './definition.ts';
import { mediaEditHints, previzHints, runtimeExportHints, sceneAudioHints } from './media.ts';
import { moduleInspectorHints } from './previews.ts';
import { stageHints } from './stage.ts';
import { templateHints } from './templates.ts';
import { agentHints, canvasHints, generalHints } from './workbench.ts';

/** Among hints of equal priority, the earlier one comes first. */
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
