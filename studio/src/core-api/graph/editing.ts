/** Changes, connects, deletes and arranges existing nodes. */
import type { EndingType, PloqCanvasPosition } from '#schema';
import { leadsOn } from '#core';
import { isScene } from '#studio/state/edits/connections.ts';
import {
  buildDeletedNodesSnapshot,
  removeNodesFromSnapshot,
  updateNodeDataInSnapshot,
  updateNodePositionsInSnapshot,
} from '#studio/state/edits/nodes.ts';
import { formatLayout } from '#studio/state/edits/placement.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { givenFields } from '../givenFields.ts';
import { warningsOf } from '../parameters.ts';
import {
  type InChapter,
  patchChapter,
  requireChapter,
  requireListedNode,
  requireNode,
  requireTarget,
} from './chapterAccess.ts';
import { assertDuration, notVictorious } from './nodeBuilders.ts';
import { leavesThrough, normalizeOutgoingHandle, removeConnections, upsertConnection } from './slots.ts';
import { unofferedWarnings } from './unofferedExits.ts';

/**
 * sourceHandleId picks one exit of the source. When it's absent, connecting leaves the choice to
 * normalizeOutgoingHandle, while disconnecting covers all exits.
 */
interface Ends extends InChapter {
  sourceNodeId: string;
  targetNodeId: string;
  sourceHandleId?: string;
}

export function connectNodes(params: Ends & { replaceExisting?: boolean }, context: StudioExecutionContext) {
  const { sourceNodeId: source, targetNodeId: target, replaceExisting } = params;
  const found = requireChapter(params.chapterIndex, context);
  const node = requireNode(found, source, `起点节点 ${source} 不存在于第 ${found.index + 1} 章`);
  requireTarget(found, target, `终点节点 ${target} 不存在于第 ${found.index + 1} 章`);
  // The normalized handle, not the caller's text, is what gets stored, checked for warnings and
  // returned. It is settled before the edit, so an error here changes nothing.
  const handleId = normalizeOutgoingHandle(found.chapter, source, params.sourceHandleId);
  patchChapter(found, `连接节点 ${source} -> ${target}`, context, (draft) => {
    upsertConnection(draft, { source, handleId, target, replaceExisting });
  });
  // Only a node that isn't a scene can have an exit that needs this warning.
  const warnings = isScene(node) ? [] : unofferedWarnings(found.snapshot, node, handleId);
  return { success: true, sourceHandle: handleId, ...warningsOf(warnings) };
}

export function disconnectNodes(params: Ends, context: StudioExecutionContext) {
  const { sourceNodeId: source, targetNodeId: target, sourceHandleId } = params;
  const found = requireChapter(params.chapterIndex, context);
  const { chapter } = found;
  const handle = sourceHandleId && normalizeOutgoingHandle(chapter, source, sourceHandleId);
  // If two options of a choice lead to the same scene, a call without a handle removes both
  // connections, and a call with one removes only those that leave through that exit.
  const isInSlot = handle ? leavesThrough(chapter, source, handle) : () => true;
  // Filled in by the patch. Finding nothing to remove isn't an error: the result is then a count
  // of 0.
  let removedConnectionsCount = 0;
  patchChapter(found, `断开连线 ${source} -> ${target}`, context, (draft) => {
    removedConnectionsCount = removeConnections(
      draft,
      (connection) => connection.source === source && connection.target === target && isInSlot(connection),
    );
  });
  return { success: true, removedConnectionsCount };
}

interface NodeUpdate extends InChapter {
  nodeId: string;
  label?: string;
  summary?: string;
  prompt?: string;
  durationSeconds?: number;
  isEntry?: boolean;
  endingType?: EndingType;
  position?: PloqCanvasPosition;
}

/** Changes a node. Fields that only the other kind of node has are ignored. */
export function updateNode(params: NodeUpdate, context: StudioExecutionContext) {
  const { label, summary, durationSeconds, endingType, position, isEntry } = params;
  const found = requireChapter(params.chapterIndex, context);
  const node = requireListedNode(found, params.nodeId);
  // The length of a scene with a video comes from the video. The whole update is refused,
  // including its other fields, instead of silently dropping the duration.
  if (isScene(node) && node.videoAssetId && durationSeconds !== undefined) {
    throw new StudioApiError('INVALID_ARGUMENT', `场景 ${node.id} 已关联视频，时长以视频真实时长为准，不能单独修改`);
  }
  // Picks the fields by the kind of node, which is how those of the other kind get ignored. For an
  // interaction, `prompt` becomes choicePrompt, and it is reported under that name too.
  const given: Omit<NodeUpdate, 'nodeId'> & { choicePrompt?: string } = isScene(node)
    ? givenFields({ label, summary, durationSeconds, endingType, position, isEntry })
    : givenFields({ label, choicePrompt: params.prompt, position });
  // `given` keeps the names to report, and `fields` has those of the stored node: a
  // durationSeconds of 12 is written as a totalDuration of 12.
  const { durationSeconds: totalDuration, position: canvasPosition, ...sameNamed } = given;
  assertDuration(totalDuration);
  const fields = givenFields({ ...sameNamed, totalDuration, canvasPosition });
  context.edit((work) => updateNodeDataInSnapshot(work, node.id, fields).nextSnapshot, {
    description: `修改节点 ${node.id} 属性`,
    chapterUnitId: found.chapter.unitId,
  });
  // Looks at the connections from before the edit, which is enough because this operation sends no
  // changes to connections.
  const isMidStory = isScene(node) && leadsOn(node, found.chapter.connections);
  // A scene that leads on can't be a victory, so endingType is left out of changedFields and a
  // warning is given. The other fields are still reported as changed.
  const isRefused = (name: string) => name === 'endingType' && endingType === 'victory' && isMidStory;
  const names = Object.keys(given);
  return {
    nodeId: node.id,
    changedFields: names.filter((name) => !isRefused(name)),
    ...(names.some(isRefused) && { warnings: [notVictorious(node.id)] }),
  };
}

export function deleteNodes(
  { chapterIndex, nodeIds }: InChapter & { nodeIds: string[] },
  context: StudioExecutionContext,
) {
  const { snapshot, chapter, index } = requireChapter(chapterIndex, context);
  // A first pass with all the requested ids, only to learn which of them exist in this chapter. It
  // may yield no record, and then the set below is empty.
  const record = buildDeletedNodesSnapshot(snapshot, index, new Set(nodeIds));
  // Ids from other chapters are left out, so that those nodes keep their connections.
  const present = new Set(record ? [...record.scenes, ...record.interactions].map(({ id }) => id) : []);
  // A second pass with the ids that were found, so that the count of removed connections doesn't
  // include those of nodes elsewhere. It uses the snapshot from before the edit, where these
  // connections still exist.
  const deleted = buildDeletedNodesSnapshot(snapshot, index, present);
  context.edit((work) => removeNodesFromSnapshot(work, chapter.unitId, present), {
    description: `批量删除节点: ${nodeIds.join(', ')}`,
    chapterUnitId: chapter.unitId,
  });
  const missing = nodeIds.filter((id) => !present.has(id));
  return {
    deletedNodeIds: nodeIds,
    removedEdgesCount: deleted ? deleted.connections.length + deleted.globalConnections.length : 0,
    ...(missing.length > 0 && {
      missingNodeIds: missing,
      warnings: [`第 ${index + 1} 章里未找到节点: ${missing.join(', ')}`],
    }),
  };
}

/**
 * Returns the new positions keyed by node id, so a caller can see the layout without reading the
 * chapter again.
 */
export function formatChapterLayout({ chapterIndex }: InChapter, context: StudioExecutionContext) {
  const { chapter, index } = requireChapter(chapterIndex, context);
  const places = formatLayout(chapter);
  // With nothing to arrange, no edit is made, and the result has a count of 0 and no positions.
  if (places.length > 0) {
    context.edit((work) => updateNodePositionsInSnapshot(work, places), {
      description: `格式化章节 ${index + 1} 蓝图排版`,
      chapterUnitId: chapter.unitId,
    });
  }
  return {
    chapterIndex: index,
    chapterTitle: chapter.title || chapter.label,
    arrangedCount: places.length,
    positions: Object.fromEntries(places.map(({ id, x, y }) => [id, { x, y }])),
  };
}
