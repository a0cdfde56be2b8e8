/** The buttons that the theme arranges, as one block that has to fit on the screen. */
import type { InteractionLayout, StageEntity } from '#schema';
import { computeStageEntityGeometry, type StageBox } from '../geometry.ts';
import { presentStageEntities } from '../layoutMode.ts';
import { extentOf, extentOfAll, movedInto, type PresentedEntity } from './drawn.ts';

const MOST_COLUMNS = 8;

/**
 * The entities with the looks and places that the theme gives. A block that is too high or too wide gets as many columns as it
 * takes; whatever is still too much is squeezed.
 */
export function presentWithBlock(
  entities: readonly StageEntity[],
  devBox: StageBox,
  room: StageBox,
  themeLayout: InteractionLayout | null | undefined,
  isArranged: (entity: StageEntity) => boolean,
): PresentedEntity[] {
  const present = (columns?: number) => {
    const layoutParams = columns ? { ...themeLayout, optionsPerRow: columns } : themeLayout;
    const presented = presentStageEntities(entities, { devBox, layoutParams, themeLayout, isVisible: isArranged });
    const buttons = presented.filter(isArranged);
    const block = extentOfAll(buttons.map((button) => extentOf(computeStageEntityGeometry(button, devBox))));
    return { presented, block, excess: Math.max(1, block.width / room.width, block.height / room.height) };
  };
  let best = present();
  if (!entities.some(isArranged)) return best.presented;
  for (let columns = 1; best.excess > 1 && columns <= MOST_COLUMNS; columns++) {
    const other = present(columns);
    if (other.excess < best.excess) best = other;
  }

  const { presented, block } = best;
  const grown = { width: Math.min(1, room.width / block.width), height: Math.min(1, room.height / block.height) };
  const centre = movedInto(room, block);
  const isSqueezed = grown.width < 1 || grown.height < 1;
  if (!isSqueezed && centre.x === block.x && centre.y === block.y) return presented;
  return presented.map((entity) => {
    if (!isArranged(entity)) return entity;
    const { x, y } = extentOf(computeStageEntityGeometry(entity, devBox));
    const transform = {
      ...entity.transform,
      x: (centre.x + (x - block.x) * grown.width - devBox.left) / devBox.width - 0.5,
      y: (centre.y + (y - block.y) * grown.height - devBox.top) / devBox.height - 0.5,
    };
    return { ...entity, transform, ...(isSqueezed && { grown }) };
  });
}
