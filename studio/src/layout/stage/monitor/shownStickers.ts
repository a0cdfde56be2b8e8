/** Decides which stickers the monitor shows, and how. */
import { useMemo, useState, useSyncExternalStore } from 'react';
import {
  evaluateStageCondition,
  isEntityInTimeWindow,
  presentOnSurface,
  type StageSurface,
  withoutTimeWindows,
} from '#core';
import type { InteractionLayout, StageEntity } from '#schema';
import { isUntimed } from '../session/background.ts';
import { useStageSession } from '../session/session.ts';
import type { VariableValues } from '../variables.ts';

/** Stands for the playhead's time, but seldom changes, so few frames redraw the monitor. */
function useVisibilityTime(stickers: readonly StageEntity[]): number {
  const transport = useStageSession((session) => session.transportController);
  const edges = useMemo(() => {
    const all = stickers.flatMap(({ timeWindow }) => (timeWindow ? [timeWindow.from, timeWindow.to] : []));
    return [...new Set([0, ...all.filter((edge) => edge > 0)])].sort((a, b) => a - b);
  }, [stickers]);
  return useSyncExternalStore(transport.subscribeTime, () => {
    const time = transport.getTime();
    const passed = edges.findLast((edge) => edge <= time) ?? 0;
    // A sticker still shows at the end of its time window, but not right after, so the two moments must differ.
    return time === passed ? time : passed + 1e-6;
  });
}

function isStageCanvasConditionMet(
  { defaultVisibility, visibilityCondition }: StageEntity,
  values: VariableValues,
): boolean {
  if (defaultVisibility !== 'variable_match' || !visibilityCondition) return true;
  return evaluateStageCondition(visibilityCondition, (name) => values[name]);
}

/** Gives the stickers the theme's look and place. Unchanged buttons stay the same object, so none is redrawn. */
function createPresenter() {
  let known = new Map<string, StageEntity>();
  return (stickers: StageEntity[], surface: StageSurface, layout: InteractionLayout | undefined, arranged: string) => {
    const presented = presentOnSurface(stickers, surface, layout, arranged.split('\n')).map((sticker, index) => {
      const before = sticker !== stickers[index] && known.get(sticker.id);
      return before && JSON.stringify(before) === JSON.stringify(sticker) ? before : sticker;
    });
    known = new Map(presented.map((sticker) => [sticker.id, sticker]));
    return presented;
  };
}

/** Lists the monitor's stickers. On a loading screen, conditions hide stickers, but never the selected one. */
export function useShownStickers(surface: StageSurface, values: VariableValues, draggedId: string | undefined) {
  const stored = useStageSession((session) => session.entities);
  const themeLayout = useStageSession((session) => session.themeLayout);
  const isStill = useStageSession(({ bgContext }) => isUntimed(bgContext));
  const heedsConditions = useStageSession(({ context }) => context?.targetType === 'loading');
  const selectedId = useStageSession((session) => (heedsConditions ? session.selectedEntityId : null));
  const entities = useMemo(() => (isStill ? withoutTimeWindows(stored) : stored), [isStill, stored]);
  const time = useVisibilityTime(entities);

  const candidates = useMemo(() => {
    // A canvas is the frame of other stickers, so it stays in the list even while it is hidden.
    return heedsConditions
      ? entities.filter(
          (sticker) =>
            sticker.type === 'canvas' || sticker.id === selectedId || isStageCanvasConditionMet(sticker, values),
        )
      : entities;
  }, [entities, heedsConditions, selectedId, values]);
  const arranged = candidates
    .filter(
      (sticker) => sticker.layoutMode === 'layout' && sticker.id !== draggedId && isEntityInTimeWindow(sticker, time),
    )
    .map(({ id }) => id)
    .join('\n');
  const [present] = useState(createPresenter);
  const stickers = useMemo(
    () => present(candidates, surface, themeLayout, arranged),
    [present, candidates, surface, themeLayout, arranged],
  );
  return { stickers, time };
}
