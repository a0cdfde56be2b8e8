/** An ending shows the scene's own stage, else the theme's, else one built from a template. */
import {
  buildDefaultEndingTemplate,
  canEndStory,
  resolveAuthoredEndingStage,
  resolvePlaybackEndingTheme,
  withWorkOrientation,
} from '#core';
import {
  createDefaultThemes,
  DEFAULT_ENDING_THEME,
  type EndingCopy,
  type EndingCopyVariant,
  type EndingTheme,
  type EndingThemePresentation,
  type EndingType,
  type PloqChapter,
  type PloqScene,
  type PloqSnapshot,
  type PloqTheme,
  resolveActiveTheme,
  resolveEndingCopy,
  type UniversalStageData,
  UniversalStageDataSchema,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { mapChanged, shareUnchanged, withFields, withoutField } from '../edits/records.ts';
import type { StageTarget } from '../view/viewState.ts';
import { withDefaultNames } from './defaultNames.ts';

type Main = PloqSnapshot['main'];
type SceneEnding = Partial<Pick<PloqScene, 'endingStage' | 'inheritEndingTheme' | 'endingTheme'>>;

/** Identifies a stage. `chapterIndex` is only where the search for its node begins, since chapters can be moved. */
export type StageAddress = Pick<StageTarget, 'targetType' | 'targetId' | 'endingVariant'> & { chapterIndex?: number };

export const copyVariantOf = (variant: EndingType): EndingCopyVariant =>
  variant === 'victory' ? 'completion' : 'failure';

function findActiveEndingIndex(themes: readonly PloqTheme[]): number {
  const active = resolveActiveTheme(themes, 'ending');
  return active ? themes.indexOf(active) : -1;
}

const createEndingTheme = () => resolveActiveTheme(createDefaultThemes(), 'ending')!;

export function getActiveEndingTheme(main: Pick<Main, 'themes'>): PloqTheme {
  const theme = resolveActiveTheme(main.themes, 'ending') ?? createEndingTheme();
  return { ...theme, ending: { ...DEFAULT_ENDING_THEME, ...theme.ending } };
}

/** Changes the active ending theme. A work without an ending theme gets the default one first. */
function withActiveEndingTheme(main: Main, change: (theme: PloqTheme) => PloqTheme): Main {
  const stored = main.themes?.length ? main.themes : createDefaultThemes();
  const themes = findActiveEndingIndex(stored) < 0 ? [...stored, createEndingTheme()] : stored;
  const index = findActiveEndingIndex(themes);
  return { ...main, themes: themes.with(index, change(themes[index]!)) };
}

/** Patches the active ending theme. A presentation in the patch replaces the theme's whole presentation. */
export function patchActiveEndingTheme(main: Main, patch: Partial<EndingTheme>): Main {
  return withActiveEndingTheme(main, (theme) => ({
    ...theme,
    ending: { ...DEFAULT_ENDING_THEME, ...theme.ending, ...patch },
  }));
}

export function resolveEndingSeedPresentation(
  { main }: Pick<PloqSnapshot, 'main'>,
  scene: SceneEnding,
  variant: EndingType,
): EndingThemePresentation {
  return resolvePlaybackEndingTheme(scene, main.themes)[copyVariantOf(variant)];
}

export function buildEndingSeedStage(
  presentation: EndingThemePresentation,
  variant: EndingType,
  texts: EndingCopy,
): UniversalStageData {
  const stage = buildDefaultEndingTemplate(copyVariantOf(variant), presentation, texts);
  // The stored orientation tells that the page turns with the work.
  return { ...stage, orientation: 'portrait', entities: withDefaultNames(stage.entities) };
}

/** Finds the chapter that contains the target's node. The target's `chapterIndex` may be outdated. */
export function findTargetChapter({ chapters }: PloqSnapshot, target: StageAddress): number {
  const kind = target.targetType === 'interaction' ? 'interactions' : 'scenes';
  const holdsTarget = (chapter?: PloqChapter) => chapter?.[kind].some(({ id }) => id === target.targetId);
  const { chapterIndex = 0 } = target;
  return holdsTarget(chapters[chapterIndex]) ? chapterIndex : chapters.findIndex(holdsTarget);
}

/** Whether the target's node still exists. Presets and screens of the whole work have no node, so they always count. */
export const hasTargetNode = (snapshot: PloqSnapshot, target: StageAddress): boolean =>
  !['interaction', 'ending'].includes(target.targetType) || findTargetChapter(snapshot, target) >= 0;

export function findEndingScene(snapshot: PloqSnapshot, target: StageAddress): PloqScene | undefined {
  if (target.targetType !== 'ending') return undefined;
  return snapshot.chapters[findTargetChapter(snapshot, target)]?.scenes.find(({ id }) => id === target.targetId);
}

export function resolveEditorEndingStage(
  snapshot: PloqSnapshot,
  target: StageAddress,
  lookup: (key: string) => string,
): UniversalStageData {
  const { endingVariant: variant = 'failure' } = target;
  const scene = findEndingScene(snapshot, target);
  const { themes, meta } = snapshot.main;
  const presentation = resolveEndingSeedPresentation(snapshot, scene ?? {}, variant);
  const texts = resolveEndingCopy(copyVariantOf(variant), presentation, lookup);
  const stage =
    resolveAuthoredEndingStage(scene, themes, variant) ?? buildEndingSeedStage(presentation, variant, texts);
  return withWorkOrientation(stage, meta.screenOrientation, true);
}

export function setDefaultEndingStage(snapshot: PloqSnapshot, variant: EndingType, stage: unknown): PloqSnapshot {
  const valid = shareUnchanged(stage, UniversalStageDataSchema.parse(stage));
  const main = withActiveEndingTheme(snapshot.main, (theme) => ({
    ...theme,
    endingStage: { ...theme.endingStage, [variant]: valid },
  }));
  return { ...snapshot, main };
}

/** Whether the story can end in the scene, and ends this way. A chapter's entry doesn't count as an ending here. */
export const isEndingOf = (work: PloqSnapshot, scene: PloqScene, variant: EndingType): boolean =>
  !scene.isEntry && scene.endingType === variant && canEndStory(work, scene);

/** Removes the scenes' own ending stages, so that the scenes show the default one again. */
export function applyDefaultEndingStage(
  snapshot: PloqSnapshot,
  variant: EndingType,
  sceneIds: readonly string[],
): PloqSnapshot {
  const chosen = new Set(sceneIds);
  if (chosen.size === 0) throw new Error(translate('ending_defaults.choose_least_one', '必须选择至少一个终局场景'));
  const missing = new Set(chosen);
  const chapters = mapChanged(snapshot.chapters, (chapter) => {
    const scenes = mapChanged(chapter.scenes, (scene) => {
      if (!chosen.has(scene.id)) return scene;
      if (!isEndingOf(snapshot, scene, variant))
        throw new Error(
          translate('ending_defaults.scene_has_no', '场景 {id} 不是所选类型的终局场景', { id: scene.id }),
        );
      missing.delete(scene.id);
      return scene.endingStage?.[variant] ? { ...scene, endingStage: withoutField(scene.endingStage, variant) } : scene;
    });
    return withFields(chapter, { scenes });
  });
  if (missing.size > 0) throw new Error(translate('ending_defaults.one_final_scenes', '存在未找到的终局场景'));
  return withFields(snapshot, { chapters });
}
