import type { PloqChapter } from '#schema';
import { type Checkpoint, EMPTY_PROGRESS, joinProgress, type Progress } from '../story/progress.ts';
import type { Save, SavedGame } from './saves.ts';

/** Earlier players named chapters by the position at which each stood. */
interface Counted {
  chapterIndex?: number;
}
interface CountedProgress {
  unlockedChapters?: number[];
  chapterEntries?: Progress['chapterStarts'];
  lastEntries: Record<string, Checkpoint & Counted>;
}

/** Gives the chapters that an earlier player has counted their ids. What a newer one has kept in the same record stays. */
export function nameChapters(game: SavedGame, chapters: readonly PloqChapter[]): SavedGame {
  const { unlockedChapters, chapterEntries = {}, ...progress } = game.progress as Progress & CountedProgress;
  if (!unlockedChapters) return game;
  const nodes = chapters.flatMap(({ unitId, scenes, interactions }) =>
    [...scenes, ...interactions].map(({ id }) => [id, unitId] as const),
  );
  const unitIdOf = new Map(nodes);
  // The nodes that were entered tell which chapter stood where.
  const entered = Object.entries(progress.lastEntries).flatMap(([nodeId, { chapterIndex }]) => {
    const unitId = unitIdOf.get(nodeId);
    return chapterIndex !== undefined && unitId ? [[chapterIndex, unitId] as const] : [];
  });
  const unitIds = new Map(entered);
  // A chapter that was only won stands behind the one before it. Without such a neighbour, chapters count as they stand now.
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
