/** Finds the ending that a scene shows: the author's own stage, or else the default template. */
import {
  DEFAULT_ENDING_THEME,
  type EndingCopy,
  type EndingCopyVariant,
  type EndingTheme,
  type EndingThemePresentation,
  type EndingType,
  type PloqScene,
  type PloqTheme,
  resolveActiveTheme,
  type UniversalStageData,
} from '#schema';
import { buildDefaultEndingTemplate } from './template.ts';

type SceneEnding = Pick<PloqScene, 'endingStage'> & Partial<Pick<PloqScene, 'inheritEndingTheme' | 'endingTheme'>>;
type Themes = readonly PloqTheme[] | null | undefined;

export function resolvePlaybackEndingPresentation(
  theme: Partial<EndingTheme> | null | undefined,
  variant: EndingCopyVariant,
): EndingThemePresentation {
  const presentation = { ...DEFAULT_ENDING_THEME[variant], ...theme?.[variant] };
  return { ...presentation, buttons: [...(presentation.buttons ?? [])] };
}

export function resolvePlaybackEndingTheme(scene: SceneEnding | null | undefined, themes: Themes): EndingTheme {
  const theme = scene?.inheritEndingTheme === false ? scene.endingTheme : resolveActiveTheme(themes, 'ending')?.ending;
  return {
    failure: resolvePlaybackEndingPresentation(theme, 'failure'),
    completion: resolvePlaybackEndingPresentation(theme, 'completion'),
  };
}

/** Finds the author's stage for this ending: the scene's, or else the active theme's. An empty stage counts too. */
export function resolveAuthoredEndingStage(
  scene: SceneEnding | null | undefined,
  themes: Themes,
  variant: EndingType | EndingCopyVariant,
): UniversalStageData | undefined {
  const ending = variant === 'completion' ? 'victory' : variant;
  return scene?.endingStage?.[ending] ?? resolveActiveTheme(themes, 'ending')?.endingStage?.[ending];
}

export function resolveEndingStage(
  scene: SceneEnding | null | undefined,
  themes: Themes,
  variant: EndingType,
  presentation: EndingThemePresentation,
  copy: EndingCopy,
): UniversalStageData {
  const authored = resolveAuthoredEndingStage(scene, themes, variant);
  return authored ?? healEndingStage(scene, variant === 'victory' ? 'completion' : variant, presentation, copy);
}

/** The default ending stage, for a scene whose author made none. */
function healEndingStage(
  _scene: SceneEnding | null | undefined,
  variant: EndingCopyVariant,
  presentation: EndingThemePresentation,
  copy: EndingCopy,
): UniversalStageData {
  return buildDefaultEndingTemplate(variant, presentation, copy);
}
