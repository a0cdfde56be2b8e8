/** Buttons in layout mode stand where the active theme puts them: in rows that form one block on the device. */
import {
  applyStickerSizeInheritance,
  type InteractionLayout,
  resolveInteractionAnchor,
  resolveInteractionLayout,
  resolveStickerVisual,
  type StageEntity,
  type StageTransform,
} from '#schema';
import { clamp } from './clamp.ts';
import { fixedSizeOf, type StageBox } from './geometry.ts';

export interface StageLayoutContext {
  devBox: StageBox;
  /** Missing parameters are those of the default layout. */
  layoutParams?: Partial<InteractionLayout> | null | undefined;
  /** Hidden buttons take no place. Without this function, all buttons are visible. */
  isVisible?: ((entity: StageEntity) => boolean) | undefined;
}

/** The centre, in fractions of the device box from its middle, and the size in pixels. */
export interface StageLayoutPlacement {
  /**
   * 0 is the middle of the box, -0.5 its left or top edge and 0.5 its right or bottom edge.
   */
  x: number;
  y: number;
  width: number;
  height: number;
}

/**
 * A fixed size counts only if both sides are positive. Otherwise the size comes from fractions of
 * the box, by default 0.16 of its width and 0.06 of its height, and is at least one pixel: on a
 * box 390 wide, 0.16 gives 62.4.
 */
function stickerPixelSize(
  { transform }: Pick<StageEntity, 'transform'>,
  devBox: StageBox,
): { width: number; height: number } {
  const fixedSize = fixedSizeOf(transform);
  if (fixedSize && fixedSize.width > 0 && fixedSize.height > 0) return { ...fixedSize };
  return {
    width: Math.max(1, (transform.w ?? 0.16) * devBox.width),
    height: Math.max(1, (transform.h ?? 0.06) * devBox.height),
  };
}

/**
 * Works in pixels from the box's top left corner: it picks and sorts the members, cuts them into
 * rows, measures the block, then walks the rows to place each button. Only at the end are centres
 * turned into fractions. Entities without a place are missing from the map.
 */
export function computeLayoutModeGeometry(
  entities: readonly StageEntity[],
  { devBox, layoutParams, isVisible }: StageLayoutContext,
): Map<string, StageLayoutPlacement> {
  const placements = new Map<string, StageLayoutPlacement>();
  // `filter` makes a new array, so sorting leaves the caller's list alone. Buttons with equal
  // z-index keep their order in that list.
  const members = entities
    .filter((entity) => entity.layoutMode === 'layout' && (isVisible?.(entity) ?? true))
    .sort((a, b) => (b.zIndex ?? 0) - (a.zIndex ?? 0));
  // The negated comparisons also catch NaN. Past this point there is at least one member, and
  // dividing by the box's sides is possible.
  if (members.length === 0 || !(devBox.width > 0) || !(devBox.height > 0)) return placements;

  const layout = resolveInteractionLayout(layoutParams);
  const anchor = resolveInteractionAnchor(layout.optionsAnchor);
  const gap = Math.max(0, layout.optionMargin);
  const isPercent = layout.optionsSizing === 'percent';
  // Only shared widths respect the overlay's padding. The clamp keeps the usable width from going
  // below zero.
  const inset = isPercent ? clamp(layout.overlayPadding, 0, devBox.width / 2) : 0;
  const usableWidth = devBox.width - 2 * inset;

  // A capacity of 0 means no limit: all members then stand in one row.
  const capacity = clamp(Math.round(layout.optionsPerRow), 0, 8);
  const columns = Math.min(capacity || members.length, members.length);
  const rows = Array.from({ length: Math.ceil(members.length / columns) }, (_, row) => {
    const inRow = members.slice(row * columns, (row + 1) * columns);
    // The share is divided by the buttons really in this row, not by `columns`, so a short last
    // row gets wider buttons. With 342 usable and a gap of 12, two buttons get 165 each and a
    // single one 342.
    const share = Math.max(1, (usableWidth - gap * (inRow.length - 1)) / inRow.length);
    const shareWidth = layout.optionMaxWidth > 0 ? Math.min(share, layout.optionMaxWidth) : share;
    const items = inRow.map((entity) => {
      const { width, height } = stickerPixelSize(entity, devBox);
      // Percent sizing replaces the width only. The height remains the sticker's own.
      return { id: entity.id, width: isPercent ? shareWidth : width, height };
    });
    return {
      items,
      width: items.reduce((sum, { width }) => sum + width, gap * (items.length - 1)),
      height: Math.max(...items.map(({ height }) => height)),
    };
  });

  const blockWidth = Math.max(...rows.map(({ width }) => width));
  const blockHeight = rows.reduce((sum, { height }) => sum + height, gap * (rows.length - 1));
  // The part of the spare width that goes to the left: an `anchorX` of 0 keeps things at the left,
  // -0.5 centres them and -1 moves them to the right.
  const align = (spare: number) => -anchor.anchorX * spare;
  const blockLeft = inset + align(usableWidth - blockWidth);
  // `originLine` is a percentage of the box's height and `offset` is in pixels. An `anchorY` of 0
  // hangs the block below that line, -1 stands it on top.
  let top = (anchor.originLine / 100) * devBox.height + anchor.offset + anchor.anchorY * blockHeight;
  for (const row of rows) {
    // Rows narrower than the block are aligned within it by the same rule as the block within the
    // box.
    let left = blockLeft + align(blockWidth - row.width);
    // The vertical centre is that of the row, so lower buttons stand in the middle beside a taller
    // one.
    for (const { id, width, height } of row.items) {
      placements.set(id, {
        x: (left + width / 2) / devBox.width - 0.5,
        y: (top + row.height / 2) / devBox.height - 0.5,
        width,
        height,
      });
      left += width + gap;
    }
    top += row.height + gap;
  }
  return placements;
}

export function computeLayoutModePositions(
  entities: readonly StageEntity[],
  context: StageLayoutContext,
): Map<string, { x: number; y: number }> {
  const placements = computeLayoutModeGeometry(entities, context);
  return new Map([...placements].map(([id, { x, y }]) => [id, { x, y }]));
}

/**
 * Holds only entities that got a place, so callers must fall back to the entity's own transform.
 */
function resolveEffectiveTransforms(
  entities: readonly StageEntity[],
  context: StageLayoutContext,
): Map<string, StageTransform> {
  const { devBox, layoutParams } = context;
  const placements = computeLayoutModeGeometry(entities, context);
  const isPercent = resolveInteractionLayout(layoutParams).optionsSizing === 'percent';
  const transforms = new Map<string, StageTransform>();
  for (const { id, transform } of entities) {
    const placement = placements.get(id);
    if (!placement || !transform) continue;
    const { x, y, width, height } = placement;
    // Fractions and fixed size are written together so that they describe the same box. The aspect
    // ratio is unlocked with them, because the width is shared out while the height is not.
    const shared = { w: width / devBox.width, h: height / devBox.height, fixedSize: { width, height } };
    transforms.set(id, { ...transform, x, y, ...(isPercent && { ...shared, lockAspectRatio: false }) });
  }
  return transforms;
}

/**
 * Changed entities are copied and the others passed on as they are, so the input is not altered
 * and identity tells what stayed the same.
 */
function applyLayoutModeTransforms(entities: readonly StageEntity[], context: StageLayoutContext): StageEntity[] {
  const transforms = resolveEffectiveTransforms(entities, context);
  return entities.map((entity) => {
    const transform = transforms.get(entity.id);
    return transform ? { ...entity, transform } : entity;
  });
}

export interface StagePresentationContext extends StageLayoutContext {
  /** The active interaction theme's layout, from which buttons inherit their size and look. */
  themeLayout?: InteractionLayout | null | undefined;
}

/** Gives the theme's places, sizes and looks to the entities that follow the theme. */
export function presentStageEntities(
  entities: readonly StageEntity[],
  context: StagePresentationContext,
): StageEntity[] {
  const { themeLayout } = context;
  // Sizes must be inherited before the layout runs, since it measures the buttons to build its
  // rows. Looks come last and do not influence the places.
  const placed = applyLayoutModeTransforms(applyStickerSizeInheritance(entities, themeLayout), context);
  return placed.map((entity) =>
    entity.styleInherit === true ? { ...entity, visual: resolveStickerVisual(entity, themeLayout) } : entity,
  );
}
