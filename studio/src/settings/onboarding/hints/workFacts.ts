/** What the hints read from the open work. */
import { type PloqChapter, type PloqInteraction, type PloqScene, resolveActiveTheme } from '#schema';
import { readFirstFlow } from '../firstFlow.ts';
import type { HintContext, HintTest } from './definition.ts';

/** Makes a test that any chapter can pass. Caches the answers: hints ask after every edit, and few chapters change. */
function inAnyChapter(test: (chapter: PloqChapter) => boolean): HintTest {
  // Keyed by the chapter object itself, so an edit must replace the chapter: one changed in place
  // would keep its old answer. Replaced chapters can be garbage collected along with their
  // answers.
  const answers = new WeakMap<PloqChapter, boolean>();
  const answer = (chapter: PloqChapter) => {
    // `??` also accepts a cached false, where `||` would run the test again.
    const known = answers.get(chapter) ?? test(chapter);
    answers.set(chapter, known);
    return known;
  };
  return ({ snapshot }) => snapshot?.chapters.some(answer) ?? false;
}

/**
 * Undefined without a work. The three tests below look at this chapter alone, so a scene in the
 * second chapter doesn't count for them.
 */
const firstChapter = ({ snapshot }: HintContext) => snapshot?.chapters[0];

export const hasAnyScene: HintTest = (context) => Boolean(firstChapter(context)?.scenes.length);
export const hasAnyVideo: HintTest = (context) => readFirstFlow(firstChapter(context)).hasVideo;
export const hasAnyBranch: HintTest = (context) => readFirstFlow(firstChapter(context)).hasBranch;

export const isSceneSelected: HintTest = ({ selectedNodeId, selectedNodeType }) =>
  Boolean(selectedNodeId) && selectedNodeType === 'scene';

/** Whether a connection leads to or from the selected node. */
export const selectionIsConnected: HintTest = ({ snapshot, selectedNodeId }) =>
  Boolean(
    selectedNodeId &&
    snapshot?.chapters.some(({ connections }) =>
      connections.some(({ source, target }) => [source, target].includes(selectedNodeId)),
    ),
  );

export const selectedScene = ({ snapshot, selectedNodeId }: HintContext): PloqScene | undefined => {
  // Without a selected id the loop gets an empty list and the result is undefined.
  for (const { scenes } of selectedNodeId ? (snapshot?.chapters ?? []) : []) {
    const selected = scenes.find(({ id }) => id === selectedNodeId);
    if (selected) return selected;
  }
  return undefined;
};

export const selectedSceneHasVideo: HintTest = (context) => Boolean(selectedScene(context)?.videoAssetId);

/**
 * An id made up only of spaces counts as no video.
 */
const filmedScenes = ({ scenes }: PloqChapter) => scenes.filter(({ videoAssetId }) => videoAssetId?.trim());
export const hasFilmedScene = inAnyChapter((chapter) => filmedScenes(chapter).length > 0);
/**
 * Scenes without a video are left out, so an empty scene doesn't count as lacking a cover.
 */
export const lacksSceneCover = inAnyChapter((chapter) =>
  filmedScenes(chapter).some(({ coverAssetId }) => !coverAssetId?.trim()),
);

const valuesOf = ({ snapshot }: HintContext) =>
  snapshot ? [...snapshot.variables.importantInfo, ...snapshot.variables.props] : [];
export const hasValues: HintTest = (context) => valuesOf(context).length > 0;
export const changeToastConfigured: HintTest = (context) =>
  valuesOf(context).some(({ changeToast }) => changeToast?.enabled === true);

/**
 * False without a setting, and for a rate of 1.5 that is enabled. A rate of 2, or 1.5 switched
 * off, counts as the author's own.
 */
export const hasOwnLongPressSpeed: HintTest = ({ snapshot }) => {
  const speed = snapshot?.main.meta.longPressSpeed;
  return speed !== undefined && (speed.rate !== 1.5 || !speed.enabled);
};

const interactionStickers = ({ interactions }: PloqChapter) =>
  interactions.flatMap(({ stage }) => stage?.entities ?? []);

/**
 * Either ending may be absent and then adds no stickers.
 */
const endingStickers = ({ scenes }: PloqChapter) =>
  scenes.flatMap(({ endingStage }) =>
    [endingStage?.victory, endingStage?.failure].flatMap((stage) => stage?.entities ?? []),
  );

/**
 * Joins the stickers of the interactions' own stages, their plugin stages and the scenes' endings.
 * `pluginStages` must be an object on every interaction, since `Object.values` throws on
 * undefined.
 */
const allStickers = (chapter: PloqChapter) => [
  ...interactionStickers(chapter),
  ...chapter.interactions.flatMap(({ pluginStages }) =>
    Object.values(pluginStages).flatMap(({ entities }) => entities),
  ),
  ...endingStickers(chapter),
];

/**
 * Goes by the end of the name: '门 副本 2' and 'Door copy' match, but 'copy' alone doesn't, as it
 * needs a space before it.
 */
export const hasDuplicatedSticker = inAnyChapter((chapter) =>
  allStickers(chapter).some(({ name }) => /(?:副本|\scopy)(?:\s+\d+)?$/.test(name)),
);

/**
 * Not every kind of sticker has these fields, so the `in` checks here and below narrow the type
 * before the read.
 */
export const hasGlowingSticker = inAnyChapter((chapter) =>
  allStickers(chapter).some((sticker) => 'polygonConfig' in sticker && sticker.polygonConfig?.glowEffect?.enabled),
);

/**
 * Any one of the three signs is enough. Only the interactions' own stages are searched, so plugin
 * and ending stages don't count.
 */
export const hasRestyledButton = inAnyChapter((chapter) =>
  interactionStickers(chapter).some(
    (sticker) =>
      ('styleInherit' in sticker && sticker.styleInherit === false) ||
      ('layoutMode' in sticker && sticker.layoutMode === 'free') ||
      ('freeTransform' in sticker && sticker.freeTransform),
  ),
);

/**
 * Searches the endings only; the same binding on an interaction's sticker has no effect.
 */
export const hasSystemText = inAnyChapter((chapter) =>
  endingStickers(chapter).some(
    (sticker) => 'dataBinding' in sticker && sticker.dataBinding?.sourceType === 'system_text',
  ),
);

export const hasDefaultEndingLayout: HintTest = ({ snapshot }) => {
  const stages = resolveActiveTheme(snapshot?.main.themes ?? [], 'ending')?.endingStage;
  // One of the two endings is enough.
  return Boolean(stages?.victory ?? stages?.failure);
};

/**
 * Without a layout the options count as one per row, which is the default and gives false. Zero or
 * 2 per row gives true, as does sizing by percent.
 */
const sizesOptions = ({ layout }: Pick<PloqInteraction, 'layout'>) =>
  layout?.optionsSizing === 'percent' || (layout?.optionsPerRow ?? 1) !== 1;
const hasSizingInteraction = inAnyChapter(({ interactions }) => interactions.some(sizesOptions));
/**
 * The themes belong to the work and not to a chapter, so they are checked anew on each call, and
 * only the chapters' answers are cached.
 */
export const hasSizedOptions: HintTest = (context) =>
  Boolean(context.snapshot?.main.themes?.some(sizesOptions)) || hasSizingInteraction(context);
