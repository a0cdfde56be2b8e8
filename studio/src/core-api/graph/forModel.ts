/** Describes chapters and nodes for a model: connections come first, and stages are only summarised. */
import { type PloqHandle, PloqHandleSchema, type UnifiedLogicalExit, type UniversalStageData } from '#schema';
import { lengthOf, withoutEmpty } from '../modelAnswers.ts';
import { withoutDefaults } from '../withoutDefaults.ts';
import type { getChapter, getNode } from './reading.ts';
import type { OpenEnd } from './topology.ts';

/**
 * The type is taken from what getChapter returns, so a field added there reaches these functions
 * without a second declaration to keep in step.
 */
type Chapter = ReturnType<typeof getChapter>;

/** Gives a part of a chapter: the nodes from index `from` to `to` - 1, scenes first, and their outgoing connections. */
export function chapterPart(chapter: Chapter, from: number, to = Infinity): Chapter {
  const { scenes, interactions, connections, openEnds } = chapter;
  // Scenes and interactions share one numbering here. With 3 scenes and 2 interactions, the first
  // interaction has place 3, so a single range can cut through both lists.
  const places = new Map([...scenes, ...interactions].map(({ id }, place) => [id, place]));
  const isHere = (id: string) => {
    // An id that isn't in this chapter gets -1, which lies below a `from` of 0 or more and so
    // counts as outside the part.
    const place = places.get(id) ?? -1;
    return place >= from && place < to;
  };
  return {
    ...chapter,
    // A connection from another chapter is listed with its target.
    connections: connections.filter(({ source, target }) => isHere(places.has(source) ? source : target)),
    openEnds: openEnds.filter(({ id }) => isHere(id)),
    scenes: scenes.filter(({ id }) => isHere(id)),
    interactions: interactions.filter(({ id }) => isHere(id)),
  };
}

/** Describes as many nodes as fit into `room` characters, at least one. `startNode` is the first one's index. */
export function chapterForModel(chapter: Chapter, startNode: number, room: number) {
  const total = chapter.scenes.length + chapter.interactions.length;
  // `chapter` already begins at `startNode`, so `count` is relative to it while the hint needs an
  // index in the full chapter. With `startNode` 20, 50 nodes and a count of 12, the hint names
  // node 32 and says that 38 are left.
  const firstNodes = (count: number) =>
    describeChapter(chapterPart(chapter, 0, count), startNode + count, total - count);
  const whole = firstNodes(total);
  // This also covers an empty chapter that fits, so the search below isn't needed for it.
  if (lengthOf(whole) <= room) return whole;
  // A binary search for the number that fits: nodes differ too much in length for an average.
  let [fitting, tooMany] = [1, total];
  // `tooMany` is a count known not to fit, and `fitting` is one that does, or the unmeasured 1. If
  // 6 of 10 nodes fit, the counts tried are 5, 7 and 6, and the loop ends at 6 and 7.
  while (tooMany - fitting > 1) {
    const count = Math.floor((fitting + tooMany) / 2);
    if (lengthOf(firstNodes(count)) <= room) fitting = count;
    else tooMany = count;
  }
  // One node is returned even when it alone exceeds `room`, so that the next call can still move
  // on.
  return firstNodes(fitting);
}

/**
 * Lists the fields by hand so that their order holds and other fields stay out. An ending type
 * other than 'victory' is passed to withoutEmpty as ''.
 */
function describeChapter(chapter: Chapter, next: number, left: number) {
  const { index, unitId, label, title, entryScene, suggestedConnectFrom, sceneRoleGuidance } = chapter;
  const rest = `这里是本章的一部分节点和从它们出发的连线；其余 ${left} 个节点请再次调用并传 startNode: ${next}`;
  return {
    index,
    unitId,
    label,
    title,
    ...(left > 0 && { hint: rest }),
    entryScene,
    suggestedConnectFrom: suggestedConnectFrom && describeOpenEnd(suggestedConnectFrom),
    connections: chapter.connections,
    openEnds: chapter.openEnds.map(describeOpenEnd),
    scenes: chapter.scenes.map(({ id, label: name, summary, duration, videoAssetId, endingType, ...scene }) =>
      withoutEmpty({
        id,
        label: name,
        summary,
        duration,
        videoAssetId,
        sceneRole: scene.sceneRole,
        endingType: endingType === 'victory' ? endingType : '',
        handles: describeHandles(scene.handles),
        canvasPosition: scene.canvasPosition,
        canvasSize: scene.canvasSize,
      }),
    ),
    interactions: chapter.interactions.map(({ canvasPosition, canvasSize, ...interaction }) => ({
      ...describeInteraction(interaction),
      canvasPosition,
      canvasSize,
    })),
    sceneRoleGuidance,
  };
}

const describeOpenEnd = ({ id, label, kind, handleId, handleLabel }: OpenEnd) => ({
  id,
  label,
  kind,
  handleId,
  handleLabel,
});

const describeHandles = (handles: readonly PloqHandle[]) =>
  handles.map((handle) => withoutDefaults(PloqHandleSchema, handle));

export const describeExit = ({ id, name, handleId, ...exit }: UnifiedLogicalExit) =>
  withoutEmpty({
    id,
    name,
    handleId,
    requiredConditions: exit.requiredConditions,
    variableEffects: exit.variableEffects,
    boundEntityIds: exit.boundEntityIds,
  });

/**
 * A node without a stage gives 0 and an empty list, so both fields are present either way. Of a
 * local variable just the name is told.
 */
export const describeStage = (stage: UniversalStageData | undefined) => ({
  entityCount: stage?.entities.length ?? 0,
  localVariables: stage?.localVariables.map(({ name }) => name) ?? [],
});

/**
 * Position and size are left out because describeChapter puts them after the description itself.
 */
type Interaction = Omit<Chapter['interactions'][number], 'canvasPosition' | 'canvasSize'>;

/**
 * `timeoutSeconds`, `exits` and `stage` stand outside withoutEmpty, so they're in the answer even
 * when they are 0 or empty.
 */
const describeInteraction = ({ id, label, prompt, timeoutSeconds, exits, stage }: Interaction) => ({
  ...withoutEmpty({ id, label, prompt }),
  timeoutSeconds,
  exits: exits.map(describeExit),
  stage: describeStage(stage),
});

/**
 * An interaction gets the same short form as in a chapter, with its kind and connections in front.
 * Other nodes are returned unchanged.
 */
export function nodeForModel(node: ReturnType<typeof getNode>) {
  const { id, kind, connections } = node;
  // The test is on `node.kind`, since testing the separate `kind` wouldn't narrow the type of
  // `node` for describeInteraction.
  return node.kind === 'interaction' ? { id, kind, connections, ...describeInteraction(node) } : node;
}
