/** Checks the fields of a call, and builds new nodes as the canvas does. */
import {
  createStageBranch,
  type EndingType,
  type PloqCanvasPosition,
  type PloqChapter,
  type PloqInteraction,
  PloqInteractionSchema,
  type PloqScene,
  type StageEntity,
} from '#schema';
import { newBranchName } from '#studio/state/edits/branches.ts';
import { TIME_EPSILON } from '#studio/state/edits/endExits.ts';
import { makeIdFactory, randomDigits } from '#studio/state/edits/ids.ts';
import { allNodeIds, buildNewInteractionNode, buildNewSceneNode } from '#studio/state/edits/newNodes.ts';
import { assertMediaReference } from '#studio/state/files/projectPaths.ts';
import { isAskingForHosts } from '#studio/state/files/webHosts.tsx';
import { measureSceneVideo } from '#studio/state/media/sceneVideo.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import type { ChapterDraft } from './chapterAccess.ts';
import { themeLayoutOf } from './reading.ts';

export interface SceneFields {
  label: string;
  summary?: string;
  videoAssetPath?: string;
  durationSeconds?: number;
  isEntry?: boolean;
  endingType?: EndingType;
}

/**
 * The lower limit is `TIME_EPSILON`, so a length above 0 can still be too short. NaN is refused as
 * well, since the comparison is false for it.
 */
export function assertDuration(seconds: number | undefined): void {
  if (seconds === undefined || seconds >= TIME_EPSILON) return;
  throw new StudioApiError('INVALID_ARGUMENT', `场景时长必须大于 0 秒，收到 ${seconds}`);
}

/** Gives the length of a scene's video, or a warning if the video can't be read. */
export async function measureVideo(
  videoAssetPath: string | undefined,
  context: StudioExecutionContext,
): Promise<{ seconds?: number; warning?: string }> {
  const path = assertMediaReference(videoAssetPath ?? '');
  // A scene without a video is no failure, so it gives neither a length nor a warning.
  if (!path) return {};
  const seconds = await measureSceneVideo(context.getSnapshot().resources, context.projectRoot, path);
  // The call may have been cancelled during the measurement. Throwing here stops the caller before
  // it goes on with the result.
  context.signal?.throwIfAborted();
  // A length of 0 counts as unreadable and isn't passed on, because assertDuration would refuse
  // it.
  if (seconds > 0) return { seconds };
  // While the author's answer on a website is pending, the path may be right, so the advice is to
  // set the video again later, not to check the path.
  if (isAskingForHosts())
    return { warning: `作者还没有答复是否允许访问 ${path} 所在的网站，场景时长未按视频对齐；得到同意后请重新设置视频` };
  return { warning: `无法读取视频 ${path}，场景时长未按视频对齐；请用 assets_listMediaAssets 核对路径` };
}

/**
 * Returns the node for the caller to place. A bad length or media reference throws before the node
 * is built.
 */
export function buildScene(
  { work, chapter }: ChapterDraft,
  fields: SceneFields,
  nodePos: PloqCanvasPosition,
): PloqScene {
  const { label, summary, durationSeconds, isEntry = false, endingType } = fields;
  assertDuration(durationSeconds);
  const videoAssetId = assertMediaReference(fields.videoAssetPath ?? '');
  // The id factory gets the node ids of the whole work, not just the chapter's, because
  // connections between chapters also refer to nodes by id.
  return buildNewSceneNode({
    chapter,
    nodeUuid: makeIdFactory(allNodeIds(work))('sc'),
    nodePos,
    initialFields: { label, summary, videoAssetId, totalDuration: durationSeconds, isEntry, endingType },
  });
}

/** Warns of new nodes that viewers can't reach, since no connection leads to them. */
export function unreachedWarnings({ scenes, connections }: PloqChapter, createdIds: readonly string[]): string[] {
  // Only direct connections within this chapter count. If the new nodes x and y are joined by x>y
  // and nothing leads to x, the warning names x alone.
  const reached = new Set([
    ...connections.map(({ target }) => target),
    ...scenes.filter(({ isEntry }) => isEntry).map(({ id }) => id),
  ]);
  const loose = createdIds.filter((id) => !reached.has(id));
  if (loose.length === 0) return [];
  return [
    `还没有连线通向 ${loose.join('、')}，观众走不到；请用 graph_connectNodes 从 graph_getChapter 的某个出口连过去`,
  ];
}

export const notVictorious = (sceneId: string): string =>
  `场景 ${sceneId} 之后还有剧情，不能设为 victory，endingType 仍为 failure`;

/**
 * `position` counts from 0, so the first option's id starts with 'opt-1-'. The random digits keep
 * it apart from an id made earlier for the same position.
 */
export const newOptionId = (position: number): string => `opt-${position + 1}-${randomDigits(7)}`;

interface InteractionFields {
  label: string;
  choicePrompt: string;
  timeoutSeconds: number;
  branchNames: readonly string[];
  materializeButtons: boolean;
}

export function buildInteraction(
  { work, chapter }: ChapterDraft,
  { label, choicePrompt, timeoutSeconds, branchNames, materializeButtons }: InteractionFields,
  nodePos: PloqCanvasPosition,
): PloqInteraction {
  const themeLayout = themeLayoutOf(work);
  // The list grows while the outputs are mapped: each new branch is given the buttons made before
  // it as existing entities, so the branches must be built in order.
  const buttons: StageEntity[] = [];
  // An empty name is replaced by a numbered one, counted from 1.
  const outputs = branchNames.map((name, position) => {
    const { output, button } = createStageBranch({
      outputId: newOptionId(position),
      name: name || newBranchName(position + 1),
      themeLayout,
      existingEntities: buttons,
    });
    buttons.push(button);
    return output;
  });
  const nodeUuid = makeIdFactory(allNodeIds(work))('nt');
  // The stage comes after the spread and so replaces one from the built node. Without
  // `materializeButtons` the exits are still there, just with no buttons. `parse` throws if the
  // result doesn't fit the schema.
  return PloqInteractionSchema.parse({
    ...buildNewInteractionNode({ chapter, nodeUuid, nodePos, initialFields: { label, choicePrompt, timeoutSeconds } }),
    stage: { entities: materializeButtons ? buttons : [], outputs, canvasMode: 'letterbox', bgNaturalRatio: 0 },
  });
}
