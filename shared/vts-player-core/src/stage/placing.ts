/** From a stage as it is stored to pixels on a surface. The player and the studio's monitor both go this way. */
import type { InteractionLayout, StageEntity, UniversalStageData } from '#schema';
import { roundTo } from './clamp.ts';
import {
  computeStageEntityGeometry,
  resolveEntityTargetBox,
  resolveStageBaseBoxes,
  resolveStageLayoutBoxes,
  type StageAnchorBoxes,
  type StageBox,
  type StageEntityGeometry,
} from './geometry.ts';
import { presentStageEntities } from './layoutMode.ts';

export interface StageSurface {
  boxes: StageAnchorBoxes;
  /** The same boxes at the size that the stage was designed for. */
  baseBoxes: StageAnchorBoxes;
}

/** The background's measured ratio holds over the stored one, which endings never have. */
export function resolveStageSurface(
  stage: Partial<UniversalStageData>,
  width: number,
  height: number,
  backgroundRatio?: number | null,
): StageSurface {
  // The ratio is rounded as works store it: with more decimals, a box may round to another pixel.
  const ratio = roundTo(backgroundRatio || stage.bgNaturalRatio || 0, 4) || undefined;
  return { boxes: resolveStageLayoutBoxes(width, height, ratio), baseBoxes: resolveStageBaseBoxes(stage, ratio) };
}

/** `arrangedIds` are the buttons in layout mode that show now: only they take a place in the theme's rows. */
export function presentOnSurface(
  entities: readonly StageEntity[],
  { boxes }: StageSurface,
  themeLayout: InteractionLayout | null | undefined,
  arrangedIds: readonly string[],
): StageEntity[] {
  const shown = new Set(arrangedIds);
  const isVisible = ({ id }: StageEntity) => shown.has(id);
  return presentStageEntities(entities, { devBox: boxes.devBox, layoutParams: themeLayout, themeLayout, isVisible });
}

export interface StagePlacement {
  /** The box that the entity's transform refers to. */
  target: StageBox;
  geometry: StageEntityGeometry;
}

/** Places one entity. Of `entities` only the canvases matter. */
export function placeStageEntity(
  entity: StageEntity,
  { boxes, baseBoxes }: StageSurface,
  entities: readonly StageEntity[],
): StagePlacement {
  const target = resolveEntityTargetBox(entity, boxes, entities);
  return {
    target,
    geometry: computeStageEntityGeometry(entity, target, resolveEntityTargetBox(entity, baseBoxes, entities)),
  };
}

/** Layers may be fractions, which style sheets don't know. */
export const stackingOrderOf = ({ zIndex }: StageEntity): number => Math.round(zIndex) + 10;
