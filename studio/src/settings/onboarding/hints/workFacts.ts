/** What the hints read from the open work. */
import { resolveActiveTheme } from '#schema';
import { readFirstFlow } from '../firstFlow.ts';
import type { HintContext, HintTest } from './definition.ts';

const scenesOf = ({ snapshot }: HintContext) => snapshot?.chapters.flatMap(({ scenes }) => scenes) ?? [];
const interactionsOf = ({ snapshot }: HintContext) =>
  snapshot?.chapters.flatMap(({ interactions }) => interactions) ?? [];
const firstChapter = ({ snapshot }: HintContext) => snapshot?.chapters[0];

export const hasAnyScene: HintTest = (context) => Boolean(firstChapter(context)?.scenes.length);
export const hasAnyVideo: HintTest = (context) => readFirstFlow(firstChapter(context)).hasVideo;
export const hasAnyBranch: HintTest = (context) => readFirstFlow(firstChapter(context)).hasBranch;

export const isSceneSelected: HintTest = ({ selectedNodeId, selectedNodeType }) =>
  Boolean(selectedNodeId) && selectedNodeType === 'scene';

/** At either end and in whichever chapter: a connection dropped on the canvas selects the node that it makes. */
export const selectionIsConnected: HintTest = ({ snapshot, selectedNodeId }) =>
  Boolean(
    selectedNodeId &&
    snapshot?.chapters.some(({ connections }) =>
      connections.some(({ source, target }) => [source, target].includes(selectedNodeId)),
    ),
  );

export const selectedScene = (context: HintContext) =>
  context.selectedNodeId ? scenesOf(context).find(({ id }) => id === context.selectedNodeId) : undefined;

export const selectedSceneHasVideo: HintTest = (context) => Boolean(selectedScene(context)?.videoAssetId);

const filmedScenes = (context: HintContext) => scenesOf(context).filter(({ videoAssetId }) => videoAssetId?.trim());
export const hasFilmedScene: HintTest = (context) => filmedScenes(context).length > 0;
export const lacksSceneCover: HintTest = (context) =>
  filmedScenes(context).some(({ coverAssetId }) => !coverAssetId?.trim());

const valuesOf = ({ snapshot }: HintContext) =>
  snapshot ? [...snapshot.variables.importantInfo, ...snapshot.variables.props] : [];
export const hasValues: HintTest = (context) => valuesOf(context).length > 0;
export const changeToastConfigured: HintTest = (context) =>
  valuesOf(context).some(({ changeToast }) => changeToast?.enabled === true);

export const hasOwnLongPressSpeed: HintTest = ({ snapshot }) => {
  const speed = snapshot?.main.meta.longPressSpeed;
  return speed !== undefined && (speed.rate !== 1.5 || !speed.enabled);
};

const interactionStickers = (context: HintContext) =>
  interactionsOf(context).flatMap(({ stage }) => stage?.entities ?? []);

const endingStickers = (context: HintContext) =>
  scenesOf(context).flatMap(({ endingStage }) =>
    [endingStage?.victory, endingStage?.failure].flatMap((stage) => stage?.entities ?? []),
  );

const allStickers = (context: HintContext) => [
  ...interactionStickers(context),
  ...interactionsOf(context).flatMap(({ pluginStages }) =>
    Object.values(pluginStages).flatMap(({ entities }) => entities),
  ),
  ...endingStickers(context),
];

export const hasDuplicatedSticker: HintTest = (context) =>
  allStickers(context).some(({ name }) => /(?:副本|\scopy)(?:\s+\d+)?$/.test(name));

export const hasGlowingSticker: HintTest = (context) =>
  allStickers(context).some((sticker) => 'polygonConfig' in sticker && sticker.polygonConfig?.glowEffect?.enabled);

export const hasRestyledButton: HintTest = (context) =>
  interactionStickers(context).some(
    (sticker) =>
      ('styleInherit' in sticker && sticker.styleInherit === false) ||
      ('layoutMode' in sticker && sticker.layoutMode === 'free') ||
      ('freeTransform' in sticker && sticker.freeTransform),
  );

export const hasSystemText: HintTest = (context) =>
  endingStickers(context).some(
    (sticker) => 'dataBinding' in sticker && sticker.dataBinding?.sourceType === 'system_text',
  );

export const hasDefaultEndingLayout: HintTest = ({ snapshot }) => {
  const stages = resolveActiveTheme(snapshot?.main.themes ?? [], 'ending')?.endingStage;
  return Boolean(stages?.victory ?? stages?.failure);
};

export const hasSizedOptions: HintTest = (context) =>
  [...(context.snapshot?.main.themes ?? []), ...interactionsOf(context)].some(
    ({ layout }) => layout?.optionsSizing === 'percent' || (layout?.optionsPerRow ?? 1) !== 1,
  );
