/** Background music of zones, which plays on across their nodes, and of single interactions. */
import { z } from 'zod';
import { DEFAULT_ZONE_MUSIC } from '#schema';
import { batchUpdateZoneMusicInSnapshot } from '#studio/state/edits/nodes.ts';
import { assertMediaReference } from '#studio/state/files/projectPaths.ts';
import { defineStudioApi, type StudioApiDefinition } from '#studio/state/operations/studioApi.ts';
import { nodeNotFound, requireChapter } from '../graph/chapterAccess.ts';
import { commitNodeFields } from '../interactions/nodes.ts';
import { startItem, warningsOf } from '../parameters.ts';

const inChapter = z.object({ chapterIndex: z.number().optional().describe('章节序号（从 0 起）；省略为当前章节') });
/**
 * Whole numbers from 0 to 100.
 */
const percent = z.int().min(0).max(100);
const fadeSeconds = z.number().min(0).max(30).default(2);

const getZoneMusicOverview = defineStudioApi({
  id: 'audio.getZoneMusicOverview',
  category: 'audio',
  access: 'query',
  title: '查看区域背景音乐分布概况',
  description: '查看章节里哪些场景与交互节点配置了区域音乐，以及它们组成了哪些区域。',
  parameters: inChapter.extend({ startItem: startItem.describe('nodes 从第几个节点列起（从 0 起），用于分批读取') }),
  // Zones aren't stored anywhere: they are worked out on each call from nodes that share an audio
  // path. Scenes come before interactions in every list.
  execute: async (parameters, context) => {
    const { chapter, index: chapterIndex } = requireChapter(parameters.chapterIndex, context);
    const all = (['scene', 'interaction'] as const).flatMap((kind) =>
      chapter[`${kind}s`].map(({ id, label, zoneMusic }) => {
        // Defaults come first, so a node without music, or with just some fields set, still has a
        // full set of values.
        const music = { ...DEFAULT_ZONE_MUSIC, ...zoneMusic };
        return { nodeId: id, nodeLabel: label, kind, ...music, audioAssetId: music.audioAssetId.trim() };
      }),
    );
    // Called with '' it gives the nodes without music, since paths were trimmed above.
    const idsWith = (audio: string) => all.filter((node) => node.audioAssetId === audio).map(({ nodeId }) => nodeId);
    const nodes = all.filter(({ audioAssetId }) => audioAssetId);
    // Equal paths alone make a zone, whether or not the nodes are connected: 'a' and 'ask', both
    // with audio/rain.mp3, give one zone with nodesCount 2.
    const zones = [...new Set(nodes.map(({ audioAssetId }) => audioAssetId))].map((audioAssetId) => {
      const nodeIds = idsWith(audioAssetId);
      return { audioAssetId, nodesCount: nodeIds.length, nodeIds };
    });
    // startItem shortens `nodes` alone; counts, zones and unconfigured ids describe the whole
    // chapter.
    return {
      chapterIndex,
      totalNodesCount: all.length,
      zonesCount: zones.length,
      zones,
      nodes: nodes.slice(parameters.startItem),
      unconfiguredNodeIds: idsWith(''),
    };
  },
});

// The next two operations remove music if no path is given. They refuse unknown fields, such as a misnamed path.

const batchSetZoneMusic = defineStudioApi({
  id: 'audio.batchSetZoneMusic',
  category: 'audio',
  access: 'mutation',
  writeClass: 'workspace',
  title: '批量设置区域背景音乐',
  description:
    '为一批节点设置同一首区域音乐。配置了相同音频的节点合成一个区域，剧情在它们之间流转时音乐不中断。audioAssetPath 省略或为空则把这些节点移出区域。',
  parameters: z.strictObject({
    ...inChapter.shape,
    nodeIds: z.array(z.string()).min(1).describe('该章节的场景或交互节点 ID'),
    audioAssetPath: z
      .string()
      .default('')
      .describe('工程内的音频相对路径，如 audio/bgm_suspense.mp3；为空则移除区域音乐'),
    volume: percent.default(60),
    fadeInSec: fadeSeconds.describe('进入区域时的淡入秒数'),
    fadeOutSec: fadeSeconds.describe('离开区域时的淡出秒数'),
    followPlaybackRate: z.boolean().default(false).describe('音乐是否跟随场景的播放倍速'),
  }),
  execute: async (parameters, context) => {
    // `sound` takes all remaining parameters (volume, fades, followPlaybackRate) and goes into the
    // music as it is, so a parameter added to the schema ends up there unless it is taken out
    // here.
    const { chapterIndex, nodeIds, audioAssetPath, ...sound } = parameters;
    // Runs before the edit, so a refused path leaves the work unchanged.
    const audioAssetId = assertMediaReference(audioAssetPath);
    const { chapter } = requireChapter(chapterIndex, context);
    const known = new Set([...chapter.scenes, ...chapter.interactions].map(({ id }) => id));
    // Drops duplicates and ids from outside the chapter: ['ask', 'a', 'a', 'far'] becomes ['ask',
    // 'a'] if 'far' is in another chapter, and updatedCount is then 2.
    const targets = [...new Set(nodeIds)].filter((id) => known.has(id));
    // null tells the edit to remove the zone music; the sound settings are then ignored.
    const music = audioAssetId ? { audioAssetId, ...sound } : null;
    const description = music ? `批量设置区域背景音乐: ${audioAssetId}` : `批量清空 ${nodeIds.length} 个节点的区域音乐`;
    context.edit((work) => batchUpdateZoneMusicInSnapshot(work, targets, music), {
      description,
      chapterUnitId: chapter.unitId,
    });
    // Unknown ids don't fail the call. They come back as warnings, while the known nodes are still
    // changed.
    const warnings = nodeIds.filter((id) => !known.has(id)).map((id) => `该章节没有节点 ${id}，已忽略`);
    const action = music ? 'applied' : 'cleared';
    return { success: true, updatedCount: targets.length, audioAssetId, action, ...warningsOf(warnings) };
  },
});

const setNodeBgm = defineStudioApi({
  id: 'audio.setNodeBgm',
  category: 'audio',
  access: 'mutation',
  writeClass: 'workspace',
  title: '设置交互节点独立BGM',
  description: '为交互节点设置自己的背景音乐：只在该交互等待选择时循环，离开即停。清除后节点重新跟随主题的 BGM。',
  parameters: z.strictObject({
    ...inChapter.shape,
    nodeId: z.string().describe('交互节点 ID'),
    audioAssetPath: z.string().default('').describe('工程内的音频相对路径；为空则清除节点的独立 BGM'),
    volume: percent.default(100),
    loop: z.boolean().default(true),
  }),
  execute: async (parameters, context) => {
    const { nodeId, volume, loop } = parameters;
    const audioAssetId = assertMediaReference(parameters.audioAssetPath);
    const { snapshot, chapter, index: chapterIndex } = requireChapter(parameters.chapterIndex, context);
    // Scenes aren't searched, so a scene's id is refused as not found.
    const node = chapter.interactions.find(({ id }) => id === nodeId);
    if (!node) throw nodeNotFound(snapshot, nodeId, `未在第 ${chapterIndex + 1} 章找到交互节点: ${nodeId}`);
    // Clearing also resets loop and volume, whatever was passed: a volume of 40 without a path is
    // stored as 100.
    const bgm = audioAssetId ? { audioAssetId, loop, volume } : { audioAssetId, loop: true, volume: 100 };
    const description = audioAssetId ? `配置节点 ${nodeId} 独立 BGM: ${audioAssetId}` : `清除节点 ${nodeId} 独立 BGM`;
    // Both fields go into one commit, so a node never has music of its own and the theme's
    // inheritance switched on by this operation. Clearing turns inheritance back on.
    commitNodeFields(
      context,
      node,
      { bgm, inheritThemeBgm: !audioAssetId },
      { description, chapterUnitId: chapter.unitId },
    );
    return { success: true, nodeId, audioAssetId };
  },
});

/**
 * The definitions above aren't exported themselves, so a new operation must be added here to be
 * reachable.
 */
export const audioApis: StudioApiDefinition[] = [getZoneMusicOverview, batchSetZoneMusic, setNodeBgm];
