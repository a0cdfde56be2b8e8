/*
 * Lays out the inspector for a polygon sticker: glow, outline and vertices, materials, and the
 * general container look. Changes leave by two paths. Glow, lock and vertices go through `edit`
 * into `polygonConfig`, while picture, fill and border go through `restyle` into the sticker's
 * visual. Edits that depend on present values are passed as functions of the latest config, not
 * computed from the rendered one. The vertex rules themselves, such as the least number of points,
 * come from the helpers in points.ts.
 */
import { Circle, CircleCheck, Lock, LockOpen } from 'lucide-react';
import type { StagePolygonPoint } from '#schema';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { PresetChipRow } from '#studio/layout/inspector/declarative/controls/PresetChipRow.tsx';
import { type Edit, editField, type StickerSectionProps } from '../../card/edits.ts';
import { AssetRow, ColorRow, DeleteButton, ListHead, Measure, Section, SelectRow } from '../../card/rows.tsx';
import { fits, lookOf, StageCommonContainerVisual } from '../look/containerRows.tsx';
import { StageFlowGlowSection } from './FlowGlowSection.tsx';
import {
  insertPointAfter,
  MIN_POINTS,
  type PolygonConfig,
  polygonOf,
  presetShapes,
  removePoint,
  roundShare,
} from './points.ts';

/**
 * Renames `points` to `value`, because the chip row hands the chosen option's `value` to
 * `onSelect`. The inspector thus receives the vertices directly and needs no lookup by id.
 */
const shapes = (t: TranslateFn) => presetShapes(t).map(({ id, label, points }) => ({ id, label, value: points }));

export function StagePolygonInspector({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const polygon = polygonOf(entity);
  // `polygonOf` is both what is shown and what edits start from. If the sticker has no usable
  // polygon, the first change is therefore applied to the same square that the user sees.
  const edit = editField(update, 'polygonConfig', polygonOf);
  const look = lookOf(entity.visual, update);
  const { visual, restyle } = look;
  // The lock is toggled from the latest config, not from the rendered `polygon`. A preset replaces
  // all vertices, so the active id must be set in the same edit or it could name a vertex that is
  // gone; shapes made by `outline` start their ids at 'pt_1'. Border colour and width have their
  // own row here, which is why the common container rows are told to hide theirs.
  return (
    <>
      <StageFlowGlowSection polygon={polygon} edit={edit} />
      <Section title={t('stage.inspector.group_polygon_geometry', '几何轮廓与顶点控制')}>
        <PropertyRow label={t('stage.polygon.edit_mode', '编辑模式')}>
          <StudioButton
            size="compact"
            className="is-wrapping"
            onClick={() => edit(({ lockPoints }) => ({ lockPoints: !lockPoints }))}
          >
            {polygon.lockPoints ? <Lock /> : <LockOpen />}
            {polygon.lockPoints
              ? t('stage.polygon.locked_desc', '已锁定顶点 (支持整体移动与缩放)')
              : t('stage.polygon.unlocked_desc', '调点模式 (画布可自由拖拽单点)')}
          </StudioButton>
        </PropertyRow>
        <PropertyRow label={t('stage.polygon.presets', '预设形状')}>
          <div className="w-full [&_.preset-chip]:basis-1/4">
            <PresetChipRow
              options={shapes(t)}
              isActive={() => false}
              onSelect={(points) => edit({ points, activePointId: 'pt_1' })}
            />
          </div>
        </PropertyRow>
        <PolygonPointsListSection polygon={polygon} edit={edit} />
      </Section>
      <Section title={t('stage.inspector.group_polygon_materials', '材质与贴图 (Materials & Texture)')}>
        <AssetRow
          label={t('stage.inspector.image_asset', '图片资产')}
          kind="images"
          value={visual.backgroundAssetId}
          onChange={(backgroundAssetId) => restyle({ backgroundAssetId })}
        />
        <SelectRow
          label={t('stage.inspector.image_fit', '填充模式')}
          value={visual.imageFit}
          options={fits(t)}
          onChange={(imageFit) => restyle({ imageFit })}
        />
        <ColorRow
          label={t('stage.inspector.polygon_fill_color', '底色填充')}
          clearCaption={t('stage.kinds.transparent_default', '透明 (默认)')}
          value={visual.backgroundColor}
          onChange={(backgroundColor) => restyle({ backgroundColor })}
        />
        <PropertyRow label={t('stage.inspector.border_spec', '描边与线宽')}>
          <ColorPickerInput
            value={visual.borderColor || '#ffffff'}
            onChange={(borderColor) => restyle({ borderColor })}
          />
          <Measure
            title={t('stage.kinds.outline_width', '描边线宽 (px)')}
            unit="px"
            min={0}
            max={20}
            value={visual.borderWidth}
            onCommit={(borderWidth) => restyle({ borderWidth })}
          />
        </PropertyRow>
      </Section>
      <Section title={t('stage.inspector.group_container_visual', '容器通用参数 (General Visual)')}>
        <StageCommonContainerVisual {...look} hideBorderAndRadius />
      </Section>
    </>
  );
}

const unlockFirst = (t: TranslateFn) => t('stage.kinds.unlock_points_first', '请先解锁调点模式');

/**
 * Lists the vertices in outline order, with a row for each to select, name, move or delete it. The
 * selection is the polygon's own `activePointId`, so selecting a row is an edit of the sticker and
 * not local state.
 */
function PolygonPointsListSection({ polygon, edit }: { polygon: PolygonConfig; edit: Edit<PolygonConfig> }) {
  const { t } = useLanguage();
  const { points, lockPoints, activePointId } = polygon;
  // Holds the reason why no vertex can be deleted, or a falsy value if one can. The minimum is
  // checked before the lock: three vertices give the minimum text even when locked, four locked
  // ones give the unlock text, and four unlocked ones give none. The delete button uses it both as
  // its label and to disable itself.
  const keptBecause =
    points.length <= MIN_POINTS
      ? t('stage.kinds.polygon_needs_least', '多边形至少需要 3 个顶点')
      : lockPoints && unlockFirst(t);
  // Maps over the latest vertices, because a text field commits with a delay and other vertices
  // may have changed since this render. If the id no longer exists, no vertex is altered. `points`
  // comes after `others`, so the extra fields cannot replace the list.
  const editPoint = (id: string, change: Partial<StagePolygonPoint>, others?: Partial<PolygonConfig>) =>
    edit((latest) => ({
      ...others,
      points: latest.points.map((point) => (point.id === id ? { ...point, ...change } : point)),
    }));
  return (
    <>
      <ListHead
        addLabel={t('stage.polygon.add_point', '添加点')}
        addTitle={lockPoints ? unlockFirst(t) : t('stage.kinds.add_point_after', '在当前选中点后添加一个插值点')}
        canAdd={!lockPoints}
        onAdd={() => edit(insertPointAfter)}
      >
        {`${t('stage.polygon.points_list', '顶点清单')} (${points.length} ${t('stage.polygon.points_count', '个点')})`}
      </ListHead>
      <div className="flex max-h-45 flex-col gap-0.5 overflow-y-auto">
        {points.map((point, index) => {
          const { id } = point;
          const isActive = id === activePointId;
          // Counts from one by position, so the first row reads '点 1'. It is only a placeholder
          // and a label for an unnamed vertex and is not stored, so it shifts when an earlier
          // vertex is added or removed.
          const unnamed = t('stage.kinds.point', '点 {n}', { n: index + 1 });
          // Selecting the active vertex again does nothing, which avoids an edit that changes
          // nothing.
          const select = () => !isActive && edit({ activePointId: id });
          // The row ignores clicks that come from an input or button. Otherwise a click on delete
          // would bubble up and also select the vertex being removed. Coordinates are stored as
          // shares but typed as whole percents: 0.333 shows as 33 with 33.3% in the title, and
          // committing 40 stores 0.4. That commit also makes the vertex active, within the same
          // edit.
          return (
            <div
              key={id}
              className="sticker-line polygon-point"
              aria-current={isActive}
              onClick={({ target }) => !(target as Element).closest('input, button') && select()}
            >
              <IconButton
                label={t('stage.kinds.select', '选中{name}', { name: point.name || unnamed })}
                aria-pressed={isActive}
                onClick={select}
              >
                {isActive ? <CircleCheck className="text-accent" /> : <Circle />}
              </IconButton>
              <DebouncedTextField
                ariaLabel={t('stage.kinds.name_point', '顶点名称')}
                placeholder={unnamed}
                value={point.name}
                onCommit={(name) => editPoint(id, { name })}
              />
              <span className="polygon-point-place">
                {(['x', 'y'] as const).map((axis) => (
                  <Measure
                    key={axis}
                    before={`${axis.toUpperCase()}:`}
                    unit="%"
                    title={`${axis.toUpperCase()}: ${(point[axis] * 100).toFixed(1)}%`}
                    min={0}
                    max={100}
                    value={Math.round(point[axis] * 100)}
                    onCommit={(percent) => editPoint(id, { [axis]: roundShare(percent / 100) }, { activePointId: id })}
                  />
                ))}
              </span>
              <DeleteButton
                label={keptBecause || t('stage.kinds.delete_point', '删除该顶点')}
                disabled={Boolean(keptBecause)}
                onClick={() => edit((latest) => removePoint(latest, id))}
              />
            </div>
          );
        })}
      </div>
    </>
  );
}
