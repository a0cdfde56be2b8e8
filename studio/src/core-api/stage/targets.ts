/** Finds the stage that a call means. */
import { type EndingType, type PloqSnapshot, type UniversalStageData, UniversalStageDataSchema } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { copyRecord } from '#studio/state/edits/records.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { resolveEditorEndingStage } from '#studio/state/stages/endings.ts';
import { getLoadingScreen } from '#studio/state/stages/loadingScreen.ts';
import { nodeNotFound } from '../graph/chapterAccess.ts';

export interface StageTarget {
  /** Names the loading screen. The other fields are then ignored. */
  targetType?: 'loading';
  /** Counted from 0. When absent, the first chapter is meant, not the one on screen. */
  chapterIndex?: number;
  nodeId?: string;
  /** A scene has stages only for its endings. */
  endingSlot?: EndingType;
}

const emptyStage = () => UniversalStageDataSchema.parse({ canvasMode: 'letterbox', bgNaturalRatio: 0 });

/** Finds a stage. `autoCreate` stores a missing stage in the snapshot itself, so pass a copy then. */
export function resolveTargetStage(
  snapshot: PloqSnapshot,
  { targetType, chapterIndex = 0, nodeId = '', endingSlot }: StageTarget,
  autoCreate = false,
): UniversalStageData | undefined {
  if (targetType === 'loading') {
    const loadingScreen = getLoadingScreen(snapshot);
    if (autoCreate) snapshot.main.loadingScreen = loadingScreen;
    return loadingScreen.stage;
  }
  const chapter = snapshot.chapters[chapterIndex];
  if (!chapter) throw new StudioApiError('CHAPTER_NOT_FOUND', `未找到序号为 ${chapterIndex} 的章节`);

  const interaction = chapter.interactions.find(({ id }) => id === nodeId);
  if (interaction) return autoCreate ? (interaction.stage ??= emptyStage()) : interaction.stage;

  const scene = chapter.scenes.find(({ id }) => id === nodeId);
  if (!scene) {
    const complaint = `未在第 ${chapterIndex + 1} 章找到 ID 为 ${nodeId} 的场景或交互节点`;
    throw nodeNotFound(snapshot, nodeId, complaint);
  }
  if (!endingSlot) {
    throw new StudioApiError(
      'ENDING_SLOT_REQUIRED',
      `场景 [${scene.label || scene.id}] 没有播放期舞台，只有结局结算舞台；请显式传 endingSlot（victory/failure）指定结算槽。` +
        '注意：结算卡只在播放终结于该场景时渲染，正常播放经过的场景看不到其贴片；播放期可见的线索/文字请放在交互节点舞台',
    );
  }
  const target = { targetType: 'ending', targetId: scene.id, endingVariant: endingSlot, chapterIndex } as const;
  const shown = resolveEditorEndingStage(snapshot, target, (key) => translate(key, key));
  return autoCreate ? ((scene.endingStage ??= {})[endingSlot] ??= copyRecord(shown)) : shown;
}
