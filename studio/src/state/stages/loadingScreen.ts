import {
  createDefaultLoadingScreen,
  type PloqLoadingScreen,
  type PloqSnapshot,
  type PloqTheme,
  type UniversalStageData,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';

/** The default screen, whose stickers and buttons are called so in the author's language. */
export function newLoadingScreen(...settings: Parameters<typeof createDefaultLoadingScreen>): PloqLoadingScreen {
  const { stage } = createDefaultLoadingScreen(...settings);
  const entities = stage.entities.map((entity) => {
    const name = translate(`stage.${entity.id.replace('-', '_')}`, entity.name);
    const { visual } = entity;
    return { ...entity, name, visual: visual?.text === entity.name ? { ...visual, text: name } : visual };
  });
  return { stage: { ...stage, entities } };
}

export function getLoadingScreen({ main }: Pick<PloqSnapshot, 'main'>): PloqLoadingScreen {
  return main.loadingScreen ?? newLoadingScreen(main.themes, main.meta.screenOrientation ?? 'portrait');
}

export function restoreLoadingScreenLayout(
  stage: UniversalStageData,
  themes?: readonly PloqTheme[],
): UniversalStageData {
  return { ...stage, entities: newLoadingScreen(themes, stage.orientation).stage.entities };
}
