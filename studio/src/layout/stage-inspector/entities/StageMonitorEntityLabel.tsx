import clsx from 'clsx';
import { drawnGeometry, isEntityInTimeWindow, resolveEntityTargetBox, type StageBox } from '#core';
import type { StageEntity, StageOutput } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { hasEditablePoints } from '#studio/layout/stage/entities/StagePolygonEntity.tsx';
import { StageEntityIcon } from './StageEntityIcon.tsx';
import { entitySummary, entityTypeLabel } from './typeLabels.ts';

const MAX_WIDTH = 220;
/** The distance between the label and its sticker, which keeps the resize handles free. */
const GAP = 9;
/** The larger distance of a polygon's label, which leaves room for the names of the vertices. */
const POLYGON_GAP = 28;

interface StageMonitorEntityLabelProps {
  /** The stickers as the monitor shows them. */
  entities: readonly StageEntity[];
  outputs: readonly StageOutput[];
  selectedEntityId?: string | null | undefined;
  hoveredEntityId?: string | null | undefined;
  currentTime: number;
  /** Screen pixels for each device pixel. */
  scale: number;
  devBox: StageBox;
  contentBox: StageBox;
  suppressed: boolean;
}

/** Names the hovered sticker, or else the selected one. Lies over the scaled surface, so its text keeps its size. */
export function StageMonitorEntityLabel(props: StageMonitorEntityLabelProps) {
  const { entities, outputs, selectedEntityId, hoveredEntityId, scale, devBox, contentBox } = props;
  const { t } = useLanguage();
  const entity = entities.find(({ id }) => id === (hoveredEntityId || selectedEntityId));
  if (props.suppressed || !entity || entity.type === 'canvas' || entity.editorHidden) return null;
  if (!isEntityInTimeWindow(entity, props.currentTime)) return null;

  const isSelected = entity.id === selectedEntityId;
  const typeLabel = entityTypeLabel(entity.type, t);
  const place = drawnGeometry(entity, resolveEntityTargetBox(entity, { devBox, contentBox }, entities));
  const stageWidth = devBox.width * scale;
  const height = isSelected ? 34 : 21;
  const gap = isSelected && hasEditablePoints(entity) ? POLYGON_GAP : GAP;
  const above = place.pixelY * scale - height - gap;
  const below = Math.min((place.pixelY + place.pixelH) * scale + GAP, devBox.height * scale - height);
  return (
    <div
      className={clsx(
        'pointer-events-none absolute left-0 z-4 w-max rounded-sm border bg-panel px-1.5 py-0.75 text-xs/[13px]',
        isSelected ? 'border-accent' : 'border-line',
      )}
      style={{
        top: Math.max(0, above >= 0 ? above : below),
        maxWidth: Math.min(MAX_WIDTH, stageWidth),
        // 100% is the label's own width, so the label stays inside the stage without being measured.
        translate: `clamp(0px, ${place.pixelX * scale}px, ${stageWidth}px - 100%)`,
      }}
      data-stage-capture-helper="true"
      data-stage-entity-label={entity.id}
      data-stage-label-selected={isSelected}
    >
      <div className="flex items-center gap-1 [&>svg]:shrink-0">
        <StageEntityIcon type={entity.type} size={11} />
        <span className="truncate font-medium">{entity.name || typeLabel}</span>
        {!isSelected && <span className="shrink-0 text-2xs text-muted">{typeLabel}</span>}
      </div>
      {isSelected && <div className="truncate text-2xs text-muted">{entitySummary(entity, outputs, t)}</div>}
    </div>
  );
}
