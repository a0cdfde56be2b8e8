/*
 * Turns a snapshot of the work into plain answers about chapters, scenes, interactions and
 * endings, without editing the work. Reading a chapter or a node starts by finding the chapter and
 * gathering its connections, including those that cross into other chapters. Grouped by source,
 * these give a scene's number of ways out, which joins canEndStory and the entry flag in choosing
 * its role and the sentence on its ending. Interactions take another path: they are healed before
 * they are described. The chapter view and the node view share the same fact helpers, so they
 * agree about a node.
 */
import {
  type EndingType,
  INTERACTION_SELECTION_MODEL,
  normalizeInteractionNode,
  type PloqInteraction,
  PloqInteractionSchema,
  type PloqScene,
  type PloqSnapshot,
  resolveActiveTheme,
} from '#schema';
import { canEndStory, readExits, sceneLength } from '#core';
import { isScene } from '#studio/state/edits/connections.ts';
import { estimateNodeSize } from '#studio/state/edits/placement.ts';
import { isEndingOf } from '#studio/state/stages/endings.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { type InChapter, requireChapter, requireListedNode } from './chapterAccess.ts';
import { connectionsOf, type OutgoingBySource, outgoingBySource, summarizeChapterTopology } from './topology.ts';

export const SCENE_ROLE_GUIDANCE =
  '场景角色是创作期的拓扑摘要，不是实时播放状态：entry 是章节入口，continuation 是有后续连线的普通场景，' +
  'terminal-candidate 是片尾没有后续的非入口末端。末端可能仍在创作中，不能仅凭 endingType 或缺少出边就认定作者设计了结局，' +
  '也不要据此告警或擅自修改。结束配置在播放进入结束流程后才生效。';

/**
 * Keyed by sceneRole, which is never 'asking': that key exists only in TOPOLOGY_NOTES and picks a
 * note, not a role.
 */
const ROLE_LABELS = {
  entry: '章节入口',
  continuation: '普通场景（有后续连线）',
  'terminal-candidate': '末端场景（创作意图待确认）',
};

const TOPOLOGY_NOTES = {
  entry: '当前为入口且无出边；不是画布结局标记，但播放仍可能进入结束流程',
  continuation: '当前有后续连线；正常跳转优先，不能仅凭结束配置认定为结局',
  'terminal-candidate': '当前无出边；可能是结局，也可能尚待续写，需结合创作者意图确认',
  asking: '片中有互动，但可以继续播到片尾，片尾没有后续；可能是结局，也可能尚待续写，需结合创作者意图确认',
};

const ENDING_OUTCOMES = {
  victory: '进入结束流程后通关；有下一章则切章，否则完成作品',
  failure: '进入结束流程后，无可执行后续时失败',
};

/**
 * Expects `outgoing` to be built from connectionsOf, so that exits into other chapters count too;
 * a scene missing from the map has none. The outcome for the scene's endingType is appended
 * whatever its role, so a scene that goes on still tells what its ending setting would do.
 */
export function summarizeSceneSemantics(work: PloqSnapshot, scene: PloqScene, outgoing: OutgoingBySource) {
  const { id, isEntry, endingType } = scene;
  const count = outgoing.get(id)?.length ?? 0;
  // The connection count can't stand in for this test: a scene with a question in mid-film has an
  // outgoing connection, yet may play to an end with nothing after it.
  const ordinaryRole = canEndStory(work, scene) ? 'terminal-candidate' : 'continuation';
  const sceneRole = isEntry ? 'entry' : ordinaryRole;
  // Matters only where the story can end here. A non-entry scene that can end and has 1 connection
  // stays 'terminal-candidate' but gets the 'asking' note; with 0 connections it gets the note of
  // its role. An entry that can't end keeps the role 'entry' and gets the 'continuation' note.
  const lastRole = count > 0 ? 'asking' : sceneRole;
  return {
    sceneRole,
    roleLabel: ROLE_LABELS[sceneRole],
    hasOutgoingConnections: count > 0,
    outgoingConnectionCount: count,
    isTerminalCandidate: sceneRole === 'terminal-candidate',
    endingBehavior: `${TOPOLOGY_NOTES[ordinaryRole === 'continuation' ? ordinaryRole : lastRole]}。${ENDING_OUTCOMES[endingType]}。`,
  };
}

export const themeLayoutOf = ({ main }: PloqSnapshot) => resolveActiveTheme(main.themes)?.layout;

/** Gives the interaction with options from older versions moved onto its stage. */
export const healedInteraction = (interaction: PloqInteraction, snapshot: PloqSnapshot): PloqInteraction =>
  interaction.options.length > 0
    ? PloqInteractionSchema.parse(normalizeInteractionNode(interaction, themeLayoutOf(snapshot)))
    : interaction;

function sceneFacts(work: PloqSnapshot, scene: PloqScene, outgoing: OutgoingBySource) {
  const { label, summary, videoAssetId, isEntry, endingType } = scene;
  // A duration of 0 may also mean that the scene's length isn't known.
  const duration = sceneLength(scene) ?? 0;
  const semantics = summarizeSceneSemantics(work, scene, outgoing);
  return { label, summary, duration, videoAssetId, isEntry, endingType, ...semantics };
}

function interactionFacts(interaction: PloqInteraction, snapshot: PloqSnapshot) {
  const { label, choicePrompt: prompt, timeoutSeconds, options, stage } = healedInteraction(interaction, snapshot);
  // Exits are read from the interaction as stored, while the other facts come from the healed
  // copy. That copy serves this answer alone and isn't written back.
  const exits = readExits(interaction);
  return { label, prompt, timeoutSeconds, options, stage, exits, selection: INTERACTION_SELECTION_MODEL };
}

export const workTitle = ({ main }: PloqSnapshot): string => main.meta.title || '未命名作品';

/**
 * A connection between two chapters is counted in both, so the counts can add up to more than the
 * work holds: chapters with 3 and 2 of their own and one between them report 4 and 3, though 6
 * exist.
 */
export function listChapters(context: StudioExecutionContext) {
  const snapshot = context.getSnapshot();
  return {
    title: workTitle(snapshot),
    currentChapterIndex: context.getActiveChapterIndex(),
    chapters: snapshot.chapters.map((chapter, index) => ({
      index,
      unitId: chapter.unitId,
      label: chapter.label,
      title: chapter.title,
      scenesCount: chapter.scenes.length,
      interactionsCount: chapter.interactions.length,
      connectionsCount: connectionsOf(snapshot, chapter).length,
    })),
  };
}

export function getChapter(chapterIndex: number | undefined, context: StudioExecutionContext) {
  const { snapshot, chapter, index } = requireChapter(chapterIndex, context);
  const connections = connectionsOf(snapshot, chapter);
  // The topology summary and the scene facts share this map, so open ends and connection counts
  // rest on the same connections.
  const outgoing = outgoingBySource(connections);
  return {
    index,
    unitId: chapter.unitId,
    label: chapter.label,
    title: chapter.title,
    ...summarizeChapterTopology(chapter, outgoing),
    sceneRoleGuidance: SCENE_ROLE_GUIDANCE,
    scenes: chapter.scenes.map((scene) => ({
      id: scene.id,
      ...sceneFacts(snapshot, scene, outgoing),
      canvasPosition: scene.canvasPosition,
      canvasSize: estimateNodeSize(scene),
      handles: scene.handles,
    })),
    interactions: chapter.interactions.map((interaction) => ({
      id: interaction.id,
      ...interactionFacts(interaction, snapshot),
      canvasPosition: interaction.canvasPosition,
      canvasSize: estimateNodeSize(interaction),
    })),
    connections,
  };
}

export function getNode({ chapterIndex, nodeId }: InChapter & { nodeId: string }, context: StudioExecutionContext) {
  const found = requireChapter(chapterIndex, context);
  const node = requireListedNode(found, nodeId);
  const all = connectionsOf(found.snapshot, found.chapter);
  // Keeps both directions, so the other end of a connection may be a node of another chapter.
  const connections = all.filter(({ source, target }) => source === node.id || target === node.id);
  if (!isScene(node)) {
    return { id: node.id, kind: 'interaction' as const, connections, ...interactionFacts(node, found.snapshot) };
  }
  const { id, handles } = node;
  const facts = sceneFacts(found.snapshot, node, outgoingBySource(all));
  return { id, kind: 'scene' as const, connections, ...facts, sceneRoleGuidance: SCENE_ROLE_GUIDANCE, handles };
}

/**
 * With 'all', each scene is tested against its own endingType, so one test serves both cases.
 * `isCustom` looks only at the stage for the scene's present type: a failure scene with just a
 * victory stage isn't custom.
 */
export function listEndingScenes(type: EndingType | 'all', context: StudioExecutionContext) {
  const snapshot = context.getSnapshot();
  return snapshot.chapters.flatMap((chapter, chapterIndex) =>
    chapter.scenes
      .filter((scene) => isEndingOf(snapshot, scene, type === 'all' ? scene.endingType : type))
      .map(({ id, label, endingType, endingStage }) => ({
        id,
        label,
        chapterIndex,
        chapterUnitId: chapter.unitId,
        chapterTitle: chapter.title || chapter.label || `第 ${chapterIndex + 1} 章`,
        endingType,
        isCustom: endingStage?.[endingType] !== undefined,
      })),
  );
}
