/** Moving a sticker in the list changes layers only. The stage keeps its stickers in the order of their creation. */
import { clamp } from '#core';
import type { StageEntity, UniversalStageData } from '#schema';
import { mapChanged, withFields } from '#studio/state/edits/records.ts';
import { sortStageEntities } from './entities/entityOrder.ts';

const countContent = (stickers: readonly StageEntity[]) => stickers.filter(({ type }) => type !== 'canvas').length;

/** Finds a dropped sticker's row. Gap g lies before row g; canvases stay last. Undefined if nothing changes. */
export function resolveInsertion(sorted: readonly StageEntity[], sourceId: string, wantedGap: number) {
  const from = sorted.findIndex(({ id }) => id === sourceId);
  if (from < 0) return undefined;
  const content = countContent(sorted);
  const gap = from < content ? clamp(wantedGap, 0, content) : clamp(wantedGap, content, sorted.length);
  const to = gap > from ? gap - 1 : gap;
  return to === from ? undefined : { from, to, gap };
}

export function reorderStageEntities(stage: UniversalStageData, sourceId: string, gap: number): UniversalStageData {
  const sorted = sortStageEntities(stage.entities);
  const move = resolveInsertion(sorted, sourceId, gap);
  if (!move) return stage;
  const moved = sorted.toSpliced(move.from, 1).toSpliced(move.to, 0, sorted[move.from]!);
  const content = countContent(moved);
  const layers = new Map(
    moved.map((sticker, row) => [sticker, row < content ? 10 + (content - row) * 10 : moved.length - row]),
  );
  return {
    ...stage,
    entities: mapChanged(stage.entities, (sticker) => withFields(sticker, { zIndex: layers.get(sticker)! })),
  };
}

/** Sets the flag on all stickers, or clears it when they all have it. */
export function toggleAll(stage: UniversalStageData, flag: 'editorHidden' | 'isLocked'): UniversalStageData {
  const isSet = stage.entities.some((sticker) => !sticker[flag]);
  return withFields(stage, {
    entities: mapChanged(stage.entities, (sticker) => withFields(sticker, { [flag]: isSet })),
  });
}
