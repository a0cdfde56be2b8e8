/*
 * Supplies the work's loading screen: the stored one if there is one, else a fresh default whose
 * stickers get default names. Restoring a layout goes through the same default, so both give the
 * same stickers for equal settings.
 */
import {
  createDefaultLoadingScreen,
  type PloqLoadingScreen,
  type PloqSnapshot,
  type PloqTheme,
  type UniversalStageData,
} from '#schema';
import { withDefaultNames } from './defaultNames.ts';

export function newLoadingScreen(...settings: Parameters<typeof createDefaultLoadingScreen>): PloqLoadingScreen {
  const { stage } = createDefaultLoadingScreen(...settings);
  return { stage: { ...stage, entities: withDefaultNames(stage.entities) } };
}

export function getLoadingScreen({ main }: Pick<PloqSnapshot, 'main'>): PloqLoadingScreen {
  return main.loadingScreen ?? newLoadingScreen(main.themes, main.meta.screenOrientation ?? 'portrait');
}

/**
 * Takes only the stickers from a default built for the stage's own orientation. The stage's
 * outputs, variables and other fields stay.
 */
export function restoreLoadingScreenLayout(
  stage: UniversalStageData,
  themes?: readonly PloqTheme[],
): UniversalStageData {
  return { ...stage, entities: newLoadingScreen(themes, stage.orientation).stage.entities };
}
