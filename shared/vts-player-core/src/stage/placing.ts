/** Computes where a stored stage's entities lie on a surface, for the player and the studio. */
import type { InteractionLayout, StageEntity, UniversalStageData } from '#schema';
import { roundTo } from './clamp.ts';
import {
  resolveEntityTargetBox,
  resolveStageBaseBoxes,
  resolveStageLayoutBoxes,
  type StageBox,
  type StageEntityGeometry,
  type StageSurface,
} from './geometry.ts';
import type { ControlsRoom } from './question.ts';
import { presentWithBlock } from './reach/block.ts';
import { drawnGeometry, type Extent, type PresentedEntity } from './reach/drawn.ts';
import { bringWithinReach } from './reach/pressables.ts';

/** Computes a stage's boxes. A measured ratio of the background replaces the stored one. */
export function resolveStageSurface(
  stage: Partial<UniversalStageData>,
  width: number,
  height: number,
  backgroundRatio?: number | null,
): StageSurface {
  // Rounds a measured ratio like a stored one, or boxes could differ by a pixel.
  const ratio = roundTo(backgroundRatio || stage.bgNaturalRatio || 0, 4) || undefined;
  return { boxes: resolveStageLayoutBoxes(width, height, ratio), baseBoxes: resolveStageBaseBoxes(stage, ratio) };
}

/** The room that a phone's notch and bars take at each edge, and the player's buttons in the upper right corner. */
export interface StageInsets extends Record<'top' | 'right' | 'bottom' | 'left', number> {
  controls?: ControlsRoom | undefined;
  /** The text of the question, which the theme's buttons don't cover if it leaves them half of the screen. */
  question?: Extent | undefined;
}

const NO_INSETS: StageInsets = { top: 0, right: 0, bottom: 0, left: 0 };

/** `arrangedIds` are the buttons in layout mode that show now: only they take a place in the theme's rows. */
export function presentOnSurface(
  entities: readonly StageEntity[],
  surface: StageSurface,
  themeLayout: InteractionLayout | null | undefined,
  arrangedIds: readonly string[],
  insets: StageInsets = NO_INSETS,
): PresentedEntity[] {
  const { devBox } = surface.boxes;
  const { controls: { beside = 0, below = 0 } = {}, question } = insets;
  const room = {
    left: devBox.left + insets.left,
    top: devBox.top + insets.top,
    width: Math.max(1, devBox.width - insets.left - insets.right),
    height: Math.max(1, devBox.height - insets.top - insets.bottom),
    controls: { x: devBox.width - beside / 2, y: below / 2, width: beside, height: below },
    question: question && question.y + question.height / 2 < devBox.height / 2 ? question : undefined,
  };
  const shown = new Set(arrangedIds);
  const isArranged = ({ id, layoutMode }: StageEntity) => layoutMode === 'layout' && shown.has(id);
  const presented = presentWithBlock(entities, devBox, room, themeLayout, isArranged);
  return bringWithinReach(presented, surface, room, themeLayout, presented.filter(isArranged));
}

export interface StagePlacement {
  /** The box that the entity's transform refers to. */
  target: StageBox;
  /** The same box at the size that the stage was designed for. */
  designed: StageBox;
  geometry: StageEntityGeometry;
}

/** Computes where one entity lies. Of `entities` only the canvases matter. */
export function placeStageEntity(
  entity: PresentedEntity,
  { boxes, baseBoxes }: StageSurface,
  entities: readonly StageEntity[],
): StagePlacement {
  const target = resolveEntityTargetBox(entity, boxes, entities);
  const designed = resolveEntityTargetBox(entity, baseBoxes, entities);
  return { target, designed, geometry: drawnGeometry(entity, target, designed) };
}

/** An entity's z-index. Its layer may be a fraction, which CSS doesn't allow. */
export const stackingOrderOf = ({ zIndex }: StageEntity): number => Math.round(zIndex) + 10;
