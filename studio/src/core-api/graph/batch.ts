/** Creates scenes, a choice and their connections in one undo step, or nothing if a part fails. */
import { readExits } from '#core';
import type { EndingType, PloqChapter, PloqScene, PloqSnapshot } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { enforceSingleEntry, ensureFallbackEntry, withoutVictories } from '#studio/state/edits/sceneRoles.ts';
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
} from './chapterAccess.ts';
import { classifyBatchScenes, layoutBatchCreatePositions } from './batchLayout.ts';
import { buildInteraction, buildScene, measureVideo, notVictorious, unreachedWarnings } from './nodeBuilders.ts';
import { upsertConnection } from './slots.ts';
import { describeMount, type Mount, requireMountNode, resolveStoryEnd } from './topology.ts';

/**
 * Options refer to a scene by its place in the request's list, as do the roles and positions
 * worked out later, so that list must keep its order from start to end.
 */
interface SceneItem {
  name: string;
  summary?: string;
  videoAssetPath?: string;
  duration?: number;
  isEntry?: boolean;
  endingType?: EndingType;
}

/**
 * targetIndex wins over targetSceneName when both are given. The endingType isn't stored with the
 * choice: it's passed on to the new scene that the option leads to.
 */
interface OptionItem {
  label: string;
  targetIndex?: number;
  targetSceneName?: string;
  endingType?: EndingType;
}

/**
 * Several fields can name the same thing, and the first one present decides. chapterIndex comes
 * before chapterId, and connectFromNodeId before connectFromNodeLabel, which comes before
 * sourceNodeLabel.
 */
interface BranchRequest extends InChapter {
  chapterId?: string;
  branchName: string;
  scenes: SceneItem[];
  interaction?: { name: string; options: OptionItem[]; materializeButtons: boolean };
  connectFromNodeId?: string;
  connectFromNodeLabel?: string;
  sourceNodeLabel?: string;
  connectFromHandleId?: string;
  mergeConnections?: { from: string; to: string }[];
}

/**
 * Checks the chapter first, so that a wrong one fails before any video is measured. All changes
 * then happen inside a single patchChapter call, and what buildBranch returns is carried out of
 * that callback through `created`.
 */
export async function batchCreateStoryBranch(request: BranchRequest, context: StudioExecutionContext) {
  const asked = requireChapter(resolveChapterIndex(request, context.getSnapshot()), context);
  const videos = await Promise.all(request.scenes.map(({ videoAssetPath }) => measureVideo(videoAssetPath, context)));
  // Promise.all keeps the order of the scenes, so `place` pairs each scene with its own video. A
  // measured length wins over the duration in the request, which serves only when there is no
  // measurement.
  const scenes = request.scenes.map((item, place) => ({ ...item, duration: videos[place]?.seconds ?? item.duration }));
  const warnings = videos.flatMap(({ warning }) => warning ?? []);

  // The mount is looked up after the await and in the chapter as it is now, because nodes may have
  // changed while the videos were being measured.
  const found = findAgain(asked, context);
  const mount = resolveMount(found, request);
  let created: ReturnType<typeof buildBranch> | undefined;
  patchChapter(found, `批量创建故事分支: ${request.branchName}`, context, (draft) => {
    created = buildBranch(draft, { ...request, scenes }, mount);
  });
  const { warnings: branchWarnings = [], mountHandle, ...made } = created ?? {};
  // Reports the exit that upsertConnection returned, not the one in the request, which may have
  // named none.
  const connectedFrom = mount && { connectedFrom: describeMount(found, { ...mount, handleId: mountHandle }) };
  return {
    ...made,
    chapterIndex: found.index,
    ...connectedFrom,
    scenesCount: scenes.length,
    ...warningsOf([...warnings, ...branchWarnings]),
  };
}

/**
 * An undefined result is passed on to requireChapter, which then takes the active chapter. A blank
 * chapterId counts as absent, but one that matches no chapter throws instead of falling back. If
 * several chapters share a label or title, the first is taken.
 */
function resolveChapterIndex({ chapterIndex, chapterId }: BranchRequest, { chapters }: PloqSnapshot) {
  const key = chapterId?.trim();
  if (chapterIndex !== undefined || !key) return chapterIndex;
  const index = chapters.findIndex(({ unitId, label, title }) => [unitId, label, title].includes(key));
  if (index >= 0) return index;
  throw new StudioApiError('CHAPTER_NOT_FOUND', `章节「${key}」不存在；可用章节见 graph_listChapters`);
}

/**
 * Tries the id, then a label, and continues from the end of the story if neither is given. In that
 * last case connectFromHandleId has no effect, since it belongs to a named node.
 */
function resolveMount(found: FoundChapter, request: BranchRequest): Mount | undefined {
  const { connectFromNodeId, connectFromHandleId: handleId } = request;
  if (connectFromNodeId) return { nodeId: requireMountNode(found, connectFromNodeId).id, handleId };
  const label = request.connectFromNodeLabel || request.sourceNodeLabel;
  if (!label) return resolveStoryEnd(found);
  const nodeId = resolveExistingNodeId(found.chapter, label);
  if (!nodeId) throw new StudioApiError('NODE_NOT_FOUND', `挂载点「${label}」不存在`);
  return { nodeId, handleId };
}

/**
 * Only whole matches count. Scenes are searched before interactions, so a scene wins when both
 * have the same label or number.
 */
const resolveExistingNodeId = ({ scenes, interactions }: PloqChapter, key: string): string | undefined =>
  [...scenes, ...interactions].find(({ id, label, number }) => [id, label, number].includes(key.trim()))?.id;

/** Finds the new scene to which an option leads. If no name matches, the option stays unconnected. */
function resolveOptionTargetIndex(option: OptionItem, scenes: readonly SceneItem[]): number | undefined {
  const { label, targetIndex } = option;
  // Compares with undefined because 0 is a valid index. With three new scenes, 0 to 2 are
  // accepted, while 3 or -1 throws.
  if (targetIndex !== undefined) {
    if (scenes[targetIndex]) return targetIndex;
    throw new StudioApiError('INVALID_ARGUMENT', `分支「${label}」的 targetIndex=${targetIndex} 超出本次新建场景范围`);
  }
  const wanted = option.targetSceneName?.trim();
  if (!wanted) return undefined;
  // The exact search covers the whole list before a partial match is tried: "Forest" finds a scene
  // "Forest" even if "Dark Forest" comes earlier. Scenes without a name are skipped in the second
  // search, since every string includes the empty one.
  const scene =
    scenes.find(({ name }) => name === wanted) ??
    scenes.find(({ name }) => name && (name.includes(wanted) || wanted.includes(name)));
  return scene && scenes.indexOf(scene);
}

/**
 * The order matters: targets decide the roles, roles decide the positions, and positions are
 * worked out before the new nodes enter the chapter. Connections follow once all the nodes exist,
 * and victories and the entry are settled last because they depend on the finished connections and
 * scenes.
 */
function buildBranch(draft: ChapterDraft, request: BranchRequest, mount: Mount | undefined) {
  const { chapter } = draft;
  const options = request.interaction?.options ?? [];
  const targets = options.map((option) => resolveOptionTargetIndex(option, request.scenes));
  const roles = classifyBatchScenes(request.scenes.length, targets);
  const positions = layoutBatchCreatePositions(chapter, mount?.nodeId, roles, options.length);

  const scenes = request.scenes.map(({ name: label, duration: durationSeconds, ...item }, index) => {
    // When several options lead to the same scene, the last one with an ending decides. If option
    // 0 says victory and option 2 says failure for scene 1, it is built as a failure. The scene's
    // own endingType counts only if no such option has one.
    const chosen = options.findLast(({ endingType }, place) => endingType && targets[place] === index);
    const fields = { ...item, label, durationSeconds, endingType: chosen?.endingType ?? item.endingType };
    const scene = buildScene(draft, fields, positions.scenes[index]!);
    // Each scene joins the draft before the next is built, so buildScene sees the earlier ones in
    // the chapter.
    chapter.scenes = [...chapter.scenes, scene];
    return scene;
  });
  // Collects the nodes that follow one another without a choice. With four scenes and targets 2
  // and 3, the line is scene 0, scene 1 and the interaction. Without options it holds all the
  // scenes.
  const line = roles.prefix.map((index) => scenes[index]!.id);
  const interaction =
    request.interaction &&
    buildInteraction(
      draft,
      {
        label: request.interaction.name,
        choicePrompt: translate('canvas.new.next_question', '请选择下一步：'),
        timeoutSeconds: -1,
        branchNames: options.map(({ label }) => label),
        materializeButtons: request.interaction.materializeButtons,
      },
      positions.interaction,
    );
  if (interaction) {
    chapter.interactions = [...chapter.interactions, interaction];
    line.push(interaction.id);
  }

  // slice(1) shifts the list by one, so `before` is the place in `line` of the node preceding
  // `target`.
  line.slice(1).forEach((target, before) => upsertConnection(draft, { source: line[before]!, target }));
  // The branch is entered at the first node of the line. That is the interaction itself if an
  // option leads to scene 0, because no scene then comes before the choice.
  const mountHandle =
    mount && upsertConnection(draft, { source: mount.nodeId, handleId: mount.handleId, target: line[0]! });
  // Exits are paired with options by place, so readExits must list them in the order of
  // branchNames. An option without a target keeps its exit unconnected.
  targets.forEach((index, place) => {
    if (!interaction || index === undefined) return;
    const { handleId } = readExits(interaction)[place]!;
    upsertConnection(draft, { source: interaction.id, handleId, target: scenes[index]!.id });
  });
  applyMergeConnections(draft, scenes, request.mergeConnections ?? []);

  // Only connections that leave the new scenes are passed on, so this batch doesn't take a victory
  // from an older scene. It has to come after the merge connections, which can also lead out of a
  // new scene.
  const ownConnections = chapter.connections.filter(({ source }) => scenes.some(({ id }) => id === source));
  chapter.scenes = withoutVictories(chapter.scenes, ownConnections);
  // If several new scenes are marked as entry, the first one wins.
  const entry = scenes.find(({ isEntry }) => isEntry);
  chapter.scenes = entry ? enforceSingleEntry(chapter.scenes, entry.id) : ensureFallbackEntry(chapter.scenes);
  const endings = new Map(chapter.scenes.map(({ id, endingType }) => [id, endingType]));
  // `scenes` still holds the objects as they were built, while chapter.scenes has the settled
  // versions. A difference in endingType therefore shows which scenes lost their victory.
  const demoted = scenes.filter(({ id, endingType }) => endingType !== endings.get(id));
  const unmatched = options.filter(({ targetSceneName }, place) => targetSceneName && targets[place] === undefined);
  const createdSceneIds = scenes.map(({ id }) => id);
  return {
    createdSceneIds,
    createdInteractionId: interaction?.id,
    mountHandle,
    warnings: [
      ...demoted.map(({ id }) => notVictorious(id)),
      ...unmatched.map(
        ({ label, targetSceneName }) => `本批没有场景「${targetSceneName}」，分支「${label}」的出口尚未连线`,
      ),
      ...unreachedWarnings(chapter, interaction ? [...createdSceneIds, interaction.id] : createdSceneIds),
    ],
  };
}

/** Adds connections between nodes. A name refers to a new scene first, then to any other node of the chapter. */
function applyMergeConnections(
  draft: ChapterDraft,
  created: readonly PloqScene[],
  merges: readonly { from: string; to: string }[],
): void {
  const idOf = (key: string) =>
    created.find(({ label }) => label === key.trim())?.id ?? resolveExistingNodeId(draft.chapter, key);
  // A name that matches no node throws inside the patch callback, so the edit isn't completed with
  // some of the connections missing.
  for (const { from, to } of merges) {
    const [source, target] = [idOf(from), idOf(to)];
    if (!source || !target) throw new StudioApiError('NODE_NOT_FOUND', `汇合连线找不到节点：${from} -> ${to}`);
    upsertConnection(draft, { source, target });
  }
}
