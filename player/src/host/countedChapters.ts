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
  const unitIds = listUnitIds(Math.max(0, ...unlockedChapters) + 1, progress.lastEntries, chapters, unitIdOf);

  const openUnitIds = unlockedChapters.flatMap((position) => unitIds[position] ?? []);
  const starts = unitIds.map((unitId, position) => [unitId, chapterEntries[position]] as const);
  const chapterStarts = Object.fromEntries(starts.filter(([unitId, variables]) => unitId && variables));
  const counted = { ...EMPTY_PROGRESS, openUnitIds, chapterStarts };
  const entries = Object.entries(progress.lastEntries).map(([id, entry]) => [
    id,
    { ...entry, chapterIndex: undefined },
  ]);

  const withUnitId = ({ chapterIndex = 0, ...save }: Save & Counted): Save => ({
    ...save,
    unitId: save.unitId ?? unitIdOf.get(save.interactionId || save.sceneId) ?? unitIds[chapterIndex] ?? '',
  });
  return {
    ...game,
    progress: joinProgress(counted, { ...progress, lastEntries: Object.fromEntries(entries) }),
    auto: game.auto && withUnitId(game.auto),
    slots: game.slots.map(withUnitId),
  };
}

/** The chapter that stood at each position; undefined for one that is gone. */
function listUnitIds(
  count: number,
  lastEntries: CountedProgress['lastEntries'],
  chapters: readonly PloqChapter[],
  unitIdOf: ReadonlyMap<string, string>,
): (string | undefined)[] {
  // The nodes that were entered there tell it.
  const known = new Map<number, string | undefined>();
  for (const [nodeId, { chapterIndex }] of Object.entries(lastEntries)) {
    if (chapterIndex !== undefined && !known.get(chapterIndex)) known.set(chapterIndex, unitIdOf.get(nodeId));
  }
  // One that was never entered stands behind the one before, as it does now. So does one whose scenes were all replaced.
  const others = chapters.map(({ unitId }) => unitId);
  const named = new Set(known.values());
  let next = 0;
  return Array.from({ length: count }, (_, position) => {
    const behind = others.slice(next, known.has(position) ? next + 1 : undefined);
    const unitId = known.get(position) ?? behind.find((id) => !named.has(id));
    if (unitId !== undefined) next = others.indexOf(unitId) + 1;
    return unitId;
  });
}
