/**
 * Decides whether a card would look the same with new data, and so need not be drawn again. The canvas itself draws
 * selection and position.
 */
import type { PloqCondition, PloqVariableEffect, PloqZoneMusic, UniversalStageData } from '#schema';
import type { CommercialSummaries } from '#studio/state/commercial/summaries.ts';
import type { InteractionNodeData, SceneNodeData } from './model.ts';

export interface StoryNodeProps<Data = SceneNodeData | InteractionNodeData> {
  id: string;
  data: Data;
  dragging?: boolean;
  zIndex?: number;
}

/**
 * A change of kind means another card, so it is drawn again. If both data are undefined, the kinds
 * match and the interaction branch finds them identical.
 */
export function storyNodePropsEqual(previous: StoryNodeProps, next: StoryNodeProps): boolean {
  if (previous.data?.kind !== next.data?.kind) return false;
  return next.data?.kind === 'scene'
    ? sceneNodePropsEqual(previous as StoryNodeProps<SceneNodeData>, next as StoryNodeProps<SceneNodeData>)
    : interactionNodePropsEqual(
        previous as StoryNodeProps<InteractionNodeData>,
        next as StoryNodeProps<InteractionNodeData>,
      );
}

function commonBaseNodePropsEqual(a: StoryNodeProps<unknown>, b: StoryNodeProps<unknown>): boolean {
  return a.id === b.id && a.dragging === b.dragging && a.zIndex === b.zIndex;
}

/**
 * These are compared with ===, so they have to be plain values; lists and objects are compared
 * separately below. A field that the scene card starts to show must be added here, or the card
 * goes stale after an edit of it. The type checks that the names exist, not that the list is
 * complete.
 */
const SCENE_FIELDS = [
  'label',
  'duration',
  'totalDuration',
  'videoUrl',
  'videoVolume',
  'coverUrl',
  'videoAssetId',
  'coverAssetId',
  'isEntry',
  'endingType',
  'groupName',
  'canEndStory',
  'summary',
  'inheritEndingTheme',
] as const satisfies readonly (keyof SceneNodeData)[];

/**
 * Exits are matched by place, so reversing them counts as a change, while a new loopDuration
 * doesn't. This runs while the module loads, which works because whenDrawnAlike is a hoisted
 * function declaration.
 */
export const sceneNodePropsEqual = whenDrawnAlike<SceneNodeData>(
  (a, b) =>
    haveSame(SCENE_FIELDS, a, b) &&
    isSameZone(a.zoneMusic, b.zoneMusic) &&
    areListsEqual(a.handles, b.handles, (x, y) => haveSame(['id', 'timestamp', 'label'], x, y)),
);

/**
 * Mostly the fields that interactionData derives or fills with defaults. As with the scenes, a
 * newly shown plain field belongs in this list.
 */
const INTERACTION_FIELDS = [
  'label',
  'prompt',
  'optionCount',
  'timeoutSeconds',
  'hasTimeoutConnection',
  'videoUrl',
  'videoAssetId',
  'videoVolume',
  'transitionTiming',
  'inheritTheme',
  'inheritThemeBgm',
  'fxSlotCount',
  'extensionMountCount',
  'groupName',
] as const satisfies readonly (keyof InteractionNodeData)[];

/**
 * Of the stage, only the outputs and local variables are compared, so moving a sticker leaves the
 * card as it is. The music is read without a check for absence, which relies on interactionData
 * having put SILENCE in place of a missing one.
 */
export const interactionNodePropsEqual = whenDrawnAlike<InteractionNodeData>(
  (a, b) =>
    haveSame(INTERACTION_FIELDS, a, b) &&
    areStageOutputsEqual(a.stage, b.stage) &&
    areLocalVariableLabelsEqual(a.stage, b.stage) &&
    areVariableLabelsEqual(a.variables, b.variables) &&
    areCommercialSummariesEqual(a.commercialSummaries, b.commercialSummaries) &&
    isSameZone(a.zoneMusic, b.zoneMusic) &&
    (a.bgm === b.bgm || haveSame(['audioAssetId', 'volume', 'loop'], a.bgm, b.bgm)),
);

/** Returns a function that compares two versions of a card by what they show, as different data may look the same. */
function whenDrawnAlike<Data extends object>(areAlike: (a: Data, b: Data) => boolean) {
  return (previous: StoryNodeProps<Data>, next: StoryNodeProps<Data>): boolean => {
    if (!commonBaseNodePropsEqual(previous, next)) return false;
    const [a, b] = [previous.data, next.data];
    // Identical data is the quick way out, and the cache in the graph model makes it common. If
    // just one side has data, the cards differ.
    return a === b || Boolean(a && b && areAlike(a, b));
  };
}

/**
 * Conditions and effects share the three fields that are compared, so one comparison serves both.
 */
type Consequence = PloqCondition | PloqVariableEffect;

function areConditionsEqual(a: readonly PloqCondition[] | undefined, b: readonly PloqCondition[] | undefined): boolean {
  return areConsequencesEqual(a, b);
}

function areEffectsEqual(
  a: readonly PloqVariableEffect[] | undefined,
  b: readonly PloqVariableEffect[] | undefined,
): boolean {
  return areConsequencesEqual(a, b);
}

/**
 * A missing list differs from an empty one here, so areStageOutputsEqual passes an empty list for
 * a missing one. Values are compared strictly: 3 and '3' differ.
 */
function areConsequencesEqual(a: readonly Consequence[] | undefined, b: readonly Consequence[] | undefined): boolean {
  if (a === b) return true;
  return !!a && !!b && areListsEqual(a, b, (x, y) => haveSame(['variableName', 'operator', 'value'], x, y));
}

type Stage = UniversalStageData | undefined;

/** Compares the exits by what the card shows of them. */
function areStageOutputsEqual(a: Stage, b: Stage): boolean {
  if (a === b) return true;
  return areListsEqual(
    a?.outputs,
    b?.outputs,
    (x, y) =>
      haveSame(['id', 'name'], x, y) &&
      areConditionsEqual(x.requiredConditions ?? [], y.requiredConditions ?? []) &&
      areEffectsEqual(x.variableEffects ?? [], y.variableEffects ?? []),
  );
}

/**
 * Looks at the names and descriptions of local variables, so a change to their other fields alone
 * doesn't redraw the card.
 */
function areLocalVariableLabelsEqual(a: Stage, b: Stage): boolean {
  if (a === b) return true;
  return areListsEqual(a?.localVariables, b?.localVariables, (x, y) =>
    haveSame(['name', 'label', 'description'], x, y),
  );
}

function areLabelPairsEqual<T extends object>(
  a: readonly T[] | undefined,
  b: readonly T[] | undefined,
  keyField: keyof T,
  labelField: keyof T,
): boolean {
  return areListsEqual(a, b, (x, y) => haveSame([keyField, labelField], x, y));
}

type Variables = InteractionNodeData['variables'] | undefined;

/**
 * Compares the ids and names that label conditions and effects, in list order. Renaming or adding
 * a prop therefore redraws the interactions' cards, even those that don't use it.
 */
function areVariableLabelsEqual(a: Variables, b: Variables): boolean {
  if (a === b) return true;
  return (
    !!a &&
    !!b &&
    areLabelPairsEqual(a.importantInfo, b.importantInfo, 'name', 'displayName') &&
    areLabelPairsEqual(a.props, b.props, 'id', 'name')
  );
}

function areCommercialSummariesEqual(
  a: CommercialSummaries | undefined = {},
  b: CommercialSummaries | undefined = {},
): boolean {
  if (a === b) return true;
  // Equal counts plus a match for each exit of a prove that b has no others. With exits 1 and 2
  // against 1 and 3, the counts agree but 2 has no partner, so the result is false.
  const exitIds = Object.keys(a);
  return (
    exitIds.length === Object.keys(b).length &&
    exitIds.every((id) => {
      const [x, y] = [a[id], b[id]];
      return !!x && !!y && haveSame(['mode', 'text', 'title'], x, y);
    })
  );
}

/**
 * A missing zone equals one in which both the asset and the volume are undefined.
 */
function isSameZone(a: PloqZoneMusic | undefined, b: PloqZoneMusic | undefined): boolean {
  return a === b || (a?.audioAssetId === b?.audioAssetId && a?.volume === b?.volume);
}

function haveSame<T>(fields: readonly (keyof T)[], a: T, b: T): boolean {
  return fields.every((field) => a[field] === b[field]);
}

const EMPTY: readonly never[] = [];

/**
 * A missing list counts as empty. Lengths are compared first, so b has an item at each index that
 * is read: two items against three give false without calling isEqual.
 */
function areListsEqual<T>(a: readonly T[] = EMPTY, b: readonly T[] = EMPTY, isEqual: (x: T, y: T) => boolean): boolean {
  return a === b || (a.length === b.length && a.every((item, index) => isEqual(item, b[index]!)));
}
