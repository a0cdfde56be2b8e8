import type { PloqChapter } from '#schema';
import { type Checkpoint, EMPTY_PROGRESS, joinProgress, type Progress } from '../story/progress.ts';
import type { Save, SavedGame } from './saves.ts';

/** Saves of older players name chapters by their position at that time, not by id. */
interface Counted {
  chapterIndex?: number;
}
interface CountedProgress {
  unlockedChapters?: number[];
  chapterEntries?: Progress['chapterStarts'];
  lastEntries: Record<string, Checkpoint & Counted>;
}

/** Converts a save of an older player from chapter positions to chapter ids. */
export function nameChapters(game: SavedGame, chapters: readonly PloqChapter[]): SavedGame {
  const { unlockedChapters, chapterEntries = {}, ...progress } = game.progress as Progress & CountedProgress;
  if (!unlockedChapters) return game;
  const nodes = chapters.flatMap(({ unitId, scenes, interactions }) =>
    [...scenes, ...interactions].map(({ id }) => [id, unitId] as const),
  );
  const unitIdOf = new Map(nodes);
  // A visited node gives both the old position of its chapter and the chapter's id.
  const entered = Object.entries(progress.lastEntries).flatMap(([nodeId, { chapterIndex }]) => {
    const unitId = unitIdOf.get(nodeId);
    return chapterIndex !== undefined && unitId ? [[chapterIndex, unitId] as const] : [];
  });
  const unitIds = new Map(entered);
  // Identifies an unlocked chapter without visited nodes by the chapter before it, else by its position.
  for (const position of unlockedChapters) {
    const before = chapters.findIndex(({ unitId }) => unitId === unitIds.get(position - 1));
    const unitId = chapters[before < 0 ? position : before + 1]?.unitId;
    if (unitId && !unitIds.has(position) && ![...unitIds.values()].includes(unitId)) unitIds.set(position, unitId);
  }
  const starts = [...unitIds].map(([position, unitId]) => [unitId, chapterEntries[position] ?? {}]);
  const counted = { ...EMPTY_PROGRESS, openUnitIds: [...unitIds.values()], chapterStarts: Object.fromEntries(starts) };

  const withUnitId = ({ chapterIndex = 0, ...save }: Save & Counted): Save => ({
    ...save,
    unitId: save.unitId ?? unitIdOf.get(save.interactionId || save.sceneId) ?? unitIds.get(chapterIndex) ?? '',
  });
  return {
    ...game,
    progress: joinProgress(counted, progress),
    auto: game.auto && withUnitId(game.auto),
    slots: game.slots.map(withUnitId),
  };
}
