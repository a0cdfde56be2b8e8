/** Adds one node: alone, after an existing node, or between two others. */
import { readExits } from '#core';
import type { PloqCanvasPosition } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { applyPlacementMoves, type PlacementPlan, planNodePlacement } from '#studio/state/edits/insertion.ts';
import { withNewScene } from '#studio/state/edits/newNodes.ts';
import { interactionNodeSize, type NodeSize, sceneNodeSize } from '#studio/state/edits/placement.ts';
import { withoutVictories } from '#studio/state/edits/sceneRoles.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { warningsOf } from '../parameters.ts';
import {
  type ChapterDraft,
  findAgain,
  type FoundChapter,
  type InChapter,
  patchChapter,
  requireChapter,
  requireTarget,
  requireText,
} from './chapterAccess.ts';
import {
  buildInteraction,
  buildScene,
  measureVideo,
  notVictorious,
  type SceneFields,
  unreachedWarnings,
} from './nodeBuilders.ts';
import { upsertConnection } from './slots.ts';
import {
  describeMount,
  type Mount,
  requireInsertTarget,
  requireMountNode,
  resolveAutoConnectFrom,
  resolveInsertionMount,
  resolveStoryEnd,
} from './topology.ts';

/**
 * With insertIntoNodeId, the new node leads to that node, and connectFromNodeId helps to find the
 * node before it. Without it, connectFromNodeId only says where the new node is attached.
 */
interface Joining extends InChapter {
  connectFromNodeId?: string;
  insertIntoNodeId?: string;
}

/**
 * The result of planning, worked out before the edit and applied inside it by `join`. Without a
 * mount, the new node gets no incoming connection.
 */
interface Site {
  mount?: Mount;
  insertIntoNodeId?: string;
  plan: PlacementPlan;
}

/**
 * Only reads the chapter. `findMount` decides where a node goes when it isn't inserted:
 * interactions use the default, while createScene passes resolveStoryEnd to continue from the end
 * of the story.
 */
function findSite(
  found: FoundChapter,
  { connectFromNodeId, insertIntoNodeId }: Joining,
  size: NodeSize,
  findMount = resolveAutoConnectFrom,
): Site {
  const mount = insertIntoNodeId
    ? resolveInsertionMount(found, insertIntoNodeId, connectFromNodeId)
    : findMount(found, connectFromNodeId);
  const plan = planNodePlacement(found.chapter, {
    mountNodeId: mount?.nodeId,
    mountHandleId: mount?.handleId,
    insertBeforeNodeIds: insertIntoNodeId ? [insertIntoNodeId] : [],
    fixedNodeIds: mount ? [mount.nodeId] : [],
    size,
  });
  return { mount, insertIntoNodeId, plan };
}

/** Connects the new node and moves others to make room. If `mount` has no free exit, the node stays unconnected. */
function join(draft: ChapterDraft, nodeId: string, { mount, insertIntoNodeId, plan }: Site): void {
  if (mount?.handleId) {
    // Inserting N between A and B must redirect an exit that is already in use, so that A -> B
    // becomes A -> N -> B. A node that is merely attached doesn't ask for a replacement.
    const replaceExisting = Boolean(insertIntoNodeId);
    upsertConnection(draft, { source: mount.nodeId, handleId: mount.handleId, target: nodeId, replaceExisting });
  }
  if (insertIntoNodeId) upsertConnection(draft, { source: nodeId, target: insertIntoNodeId });
  // Assigns into the chapter object instead of replacing it. The work returned by patchChapter
  // holds this very object, so a new one put in draft.chapter would be lost.
  Object.assign(draft.chapter, applyPlacementMoves(draft.chapter, plan.moves));
}

/** Tells in which chapter the new node is, and from which exit it is reached. */
const describeSite = (found: FoundChapter, { mount }: Site) => ({
  chapterIndex: found.index,
  ...(mount?.handleId && { connectedFrom: describeMount(found, mount) }),
});

/**
 * Leaves out the position, which the returned node already has, and reduces the moves to the ids
 * of the nodes.
 */
const summarizePlacement = ({ moves, needsFormat, reason }: PlacementPlan) => ({
  movedNodeIds: moves.map(({ nodeId }) => nodeId),
  needsFormat,
  reason,
});

/**
 * Refuses a wrong label, chapter or combination of parameters before the slow measuring of the
 * video. Everything that depends on the chapter's content comes after the await, from the chapter
 * found again.
 */
export async function createScene(params: Joining & SceneFields, context: StudioExecutionContext) {
  const label = requireText(params.label, '场景标题 (label) 不能为空');
  const asked = requireChapter(params.chapterIndex, context);
  if (params.isEntry && params.insertIntoNodeId) {
    const message = '章节开始节点不能插入到其他节点之后（isEntry 与 insertIntoNodeId 互斥）';
    throw new StudioApiError('INVALID_ARGUMENT', message);
  }
  // The length given by the caller is only a default, used when measuring yields no seconds.
  const { seconds = params.durationSeconds, warning } = await measureVideo(params.videoAssetPath, context);

  const found = findAgain(asked, context);
  const site = findSite(found, params, sceneNodeSize(), resolveStoryEnd);
  const fields = { ...params, label, durationSeconds: seconds };
  // Built before the edit, so that the id is known both inside the patch and afterwards, when the
  // stored scene is looked up.
  const scene = buildScene({ work: found.snapshot, chapter: found.chapter }, fields, site.plan.position);
  patchChapter(found, `创建场景节点: ${label}`, context, (draft) => {
    draft.chapter.scenes = withNewScene(draft.chapter.scenes, scene);
    // An entry scene starts the chapter, so it isn't attached to an earlier node.
    if (!scene.isEntry) join(draft, scene.id, site);
    // Limits the change of endings to the new scene. It runs after `join`, since an insertion
    // gives the scene its outgoing connection there.
    const ownConnections = draft.chapter.connections.filter(({ source }) => source === scene.id);
    draft.chapter.scenes = withoutVictories(draft.chapter.scenes, ownConnections);
  });
  // Reads the scene again: with an outgoing connection, a victory becomes a failure.
  const { chapter } = findAgain(found, context);
  const stored = chapter.scenes.find(({ id }) => id === scene.id) ?? scene;
  // `scene` is as it was built and `stored` as it ended up, so different endings mean that the
  // victory was taken away.
  const warnings = [
    ...(warning ? [warning] : []),
    ...(stored.endingType === scene.endingType ? [] : [notVictorious(scene.id)]),
    ...unreachedWarnings(chapter, [scene.id]),
  ];
  // The mount is dropped for an entry scene because `join` was skipped, so there is no connection
  // to report.
  return {
    sceneId: scene.id,
    ...describeSite(found, scene.isEntry ? { ...site, mount: undefined } : site),
    scene: stored,
    placement: summarizePlacement(site.plan),
    ...warningsOf(warnings),
  };
}

/**
 * The options become the exits in the same order. One without a targetNodeId leaves its exit open,
 * apart from the first when the node is inserted.
 */
interface InteractionRequest extends Joining {
  label: string;
  choicePrompt?: string;
  timeoutSeconds: number;
  options: { text: string; targetNodeId?: string }[];
  materializeButtons: boolean;
}

/**
 * Nothing is awaited here, so the chapter found at the start serves for the whole operation and
 * needn't be found again by its unitId.
 */
export function createInteraction(params: InteractionRequest, context: StudioExecutionContext) {
  const { options, insertIntoNodeId } = params;
  const label = requireText(params.label, '交互节点标题 (label) 不能为空');
  const found = requireChapter(params.chapterIndex, context);
  const firstTarget = options[0]?.targetNodeId;
  // An insertion connects the first exit to the insertion target, so another target for options[0]
  // would contradict it. Naming the same node in both places is accepted.
  if (insertIntoNodeId && firstTarget && firstTarget !== insertIntoNodeId) {
    const message = 'insertIntoNodeId 会把首个出口接向插入目标，不能再给 options[0] 指定其他 targetNodeId';
    throw new StudioApiError('INVALID_ARGUMENT', message);
  }
  const site = findSite(found, params, interactionNodeSize(options.length, false));
  const interaction = buildInteraction(
    { work: found.snapshot, chapter: found.chapter },
    {
      ...params,
      label,
      choicePrompt: params.choicePrompt || translate('canvas.new.question', '请选择：'),
      branchNames: options.map(({ text }) => text),
    },
    site.plan.position,
  );
  patchChapter(found, `创建交互节点: ${label}`, context, (draft) => {
    draft.chapter.interactions = [...draft.chapter.interactions, interaction];
    join(draft, interaction.id, site);
    // Runs after `join`, and pairs exits with options by position. Targets are looked up in the
    // chapter as it was before the edit, so they must be nodes that already existed. A missing one
    // throws out of the patch.
    readExits(interaction).forEach(({ name, handleId }, position) => {
      const target = options[position]?.targetNodeId;
      if (!target) return;
      requireTarget(found, target, `分支「${name}」的目标节点 ${target} 不存在`);
      upsertConnection(draft, { source: interaction.id, handleId, target });
    });
  });
  // `found` still holds the chapter from before the edit, without the new node and its
  // connections, so the warnings need a fresh read.
  const { chapter } = requireChapter(found.index, context);
  return {
    interactionId: interaction.id,
    ...describeSite(found, site),
    interaction,
    placement: summarizePlacement(site.plan),
    ...warningsOf(unreachedWarnings(chapter, [interaction.id])),
  };
}

interface PlacementQuery extends InChapter {
  mountNodeId?: string;
  mountHandleId?: string;
  insertBeforeNodeId?: string;
  nodeKind: 'scene' | 'interaction';
  exitCount?: number;
  position?: PloqCanvasPosition;
}

/**
 * Plans a place as the creating operations do, but changes nothing: the moves are only returned as
 * a proposal. exitCount matters only for an interaction, whose size depends on its number of
 * exits.
 */
export function suggestPlacement(params: PlacementQuery, context: StudioExecutionContext) {
  const { mountNodeId, mountHandleId, insertBeforeNodeId, exitCount = 2 } = params;
  const found = requireChapter(params.chapterIndex, context);
  // Holds one id or none, so the same list serves as the mount and as the nodes to keep in place.
  const mountIds = mountNodeId ? [requireMountNode(found, mountNodeId).id] : [];
  const plan = planNodePlacement(found.chapter, {
    mountNodeId: mountIds[0],
    mountHandleId,
    insertBeforeNodeIds: insertBeforeNodeId ? [requireInsertTarget(found, insertBeforeNodeId).id] : [],
    fixedNodeIds: mountIds,
    preferred: params.position,
    size: params.nodeKind === 'interaction' ? interactionNodeSize(exitCount, false) : sceneNodeSize(),
  });
  return { chapterIndex: found.index, ...plan };
}
