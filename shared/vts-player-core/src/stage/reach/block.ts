/** Fits the theme's block of buttons to the screen. */
import { DEFAULT_INTERACTION_LAYOUT, type InteractionLayout, type StageEntity } from '#schema';
import { computeStageEntityGeometry, type StageBox } from '../geometry.ts';
import { presentStageEntities } from '../layoutMode.ts';
import { withRoomForTexts } from '../textRoom.ts';
import { extentOf, extentOfAll, isOver, movedInto, type PresentedEntity, type Room } from './drawn.ts';
import { GAP } from './pressables.ts';

const MOST_COLUMNS = 8;

/**
 * Gives the entities the theme's looks and places. If the block of buttons is too large, it gets the number of columns
 * that fits best, and is squeezed if necessary. If it then lies under the player's buttons or over the question, it moves
 * below them.
 */
export function presentWithBlock(
  entities: readonly StageEntity[],
  devBox: StageBox,
  room: Room,
  themeLayout: InteractionLayout | null | undefined,
  isArranged: (entity: StageEntity) => boolean,
): PresentedEntity[] {
  const choices = entities.filter(isArranged);
  const theme = themeLayout ?? DEFAULT_INTERACTION_LAYOUT;
  // Lays out all entities anew for a number of columns and measures the buttons. An `excess` of 1
  // means that they fit: a block of 600 × 300 in a room of 400 × 400 has 1.5.
  const present = (optionsPerRow = theme.optionsPerRow) => {
    const layout = withRoomForTexts({ ...theme, optionsPerRow }, choices, devBox.width);
    const context = { devBox, layoutParams: layout, themeLayout: layout, isVisible: isArranged };
    const presented = presentStageEntities(entities, context);
    const buttons = presented.filter(isArranged);
    const block = extentOfAll(buttons.map((button) => extentOf(computeStageEntityGeometry(button, devBox))));
    return { presented, block, excess: Math.max(1, block.width / room.width, block.height / room.height) };
  };
  let best = present();
  // Without buttons the measured block is infinite, and no centre could be computed from it.
  if (choices.length === 0) return best.presented;
  // Stops at the first number of columns that fits. On a tie the earlier layout stays, so the
  // theme's own number wins.
  for (let columns = 1; best.excess > 1 && columns <= MOST_COLUMNS; columns++) {
    const other = present(columns);
    if (other.excess < best.excess) best = other;
  }

  const { presented, block } = best;
  const size = { width: Math.min(block.width, room.width), height: Math.min(block.height, room.height) };
  const centre = movedInto(room, { ...block, ...size });
  // The controls come first. A block that then still lies over the question is moved again by the
  // nested call.
  const above = [room.controls, room.question].find((part) => part && isOver({ ...centre, ...size }, part));
  if (above) {
    const top = above.y + above.height / 2 + GAP;
    const below = { ...room, top, height: Math.max(1, room.top + room.height - top) };
    // Starts over, since the lower room may need other columns. It begins below the part just
    // found, so that part can't match again.
    return presentWithBlock(entities, devBox, below, themeLayout, isArranged);
  }
  // Each axis shrinks on its own, and never grows: 600 pixels in a room of 400 give a width factor
  // of 2/3.
  const grown = { width: size.width / block.width, height: size.height / block.height };
  const isSqueezed = grown.width < 1 || grown.height < 1;
  if (!isSqueezed && centre.x === block.x && centre.y === block.y) return presented;
  return presented.map((entity) => {
    if (!isArranged(entity)) return entity;
    const { x, y } = extentOf(computeStageEntityGeometry(entity, devBox));
    // Scales the distance from the block's centre, so gaps shrink with the buttons, then stores a
    // fraction of the box with 0 in its middle. A button 100 right of the centre, at factor 0.5
    // and a new centre of 300, lies at 350, which is -0.0625 in a box 800 wide from 0.
    const transform = {
      ...entity.transform,
      x: (centre.x + (x - block.x) * grown.width - devBox.left) / devBox.width - 0.5,
      y: (centre.y + (y - block.y) * grown.height - devBox.top) / devBox.height - 0.5,
    };
    return { ...entity, transform, ...(isSqueezed && { grown }) };
  });
}
