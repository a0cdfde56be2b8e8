import {
  createDefaultLoadingScreen,
  type PloqLoadingScreen,
  type PloqSnapshot,
  type PloqTheme,
  type UniversalStageData,
} from '#schema';

export function getLoadingScreen({ main }: Pick<PloqSnapshot, 'main'>): PloqLoadingScreen {
  return main.loadingScreen ?? createDefaultLoadingScreen(main.themes, main.meta.screenOrientation ?? 'portrait');
}

export function restoreLoadingScreenLayout(
  stage: UniversalStageData,
  themes?: readonly PloqTheme[],
): UniversalStageData {
  return { ...stage, entities: createDefaultLoadingScreen(themes, stage.orientation).stage.entities };
}
