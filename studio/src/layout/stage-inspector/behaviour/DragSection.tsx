/*
 * Renders the drag settings of one sticker and turns each control change into a patch of that
 * sticker's `draggable` field. Edits are nested: the sticker's `update` is narrowed to
 * `draggable`, and that editor is narrowed again to `targetZone`, `damping` or `radialPivot`. At
 * each level one reader function supplies both the value shown and the base for the edit, so a
 * field that is still missing starts from the same defaults the user sees. Some choices also write
 * a derived field in the same patch (rebound flag, rebound seconds, signed target angle), and the
 * two must stay in step.
 */
import { RotateCcw, RotateCw } from 'lucide-react';
import {
  StageDampingConfigSchema,
  type StageDraggableConfig,
  StageDraggableConfigSchema,
  type StageEntity,
  StageRadialPivotSchema,
  StageTargetZoneSchema,
} from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { DebouncedRangeField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { PresetChipRow } from '#studio/layout/inspector/declarative/controls/PresetChipRow.tsx';
import { type Edit, editField, type StickerSectionProps } from '../card/edits.ts';
import { Fold, Measure, Note, optionsOf, Section, SelectRow } from '../card/rows.tsx';

/**
 * The keys are the values stored in `drag.type`. `rotate` selects the pivot controls, and the
 * other value gets the target zone controls.
 */
const motions = (t: TranslateFn) =>
  optionsOf({
    translate: t('stage.behaviour.move_target', '自由平移至目标区 (如捡石头/拖钥匙)'),
    rotate: t('stage.behaviour.turn_around_pivot', '绕轴心旋转 (如转门把手/拧密码盘)'),
  });
const reboundModes = (t: TranslateFn) =>
  optionsOf({
    none: t('stage.behaviour.never', '不回弹'),
    on_miss: t('stage.behaviour.off_target', '非终点回弹'),
    always: t('stage.behaviour.always', '始终回弹'),
  });
/**
 * Seconds for each rebound speed. Picking a speed stores both the name and this number, so `slow`
 * is saved together with `reboundDurationSec: 0.5`. This section writes the duration only when a
 * speed is picked, so changing a number here does not by itself rewrite the duration already
 * stored on a sticker.
 */
const REBOUND_SECONDS = { slow: 0.5, normal: 0.25, fast: 0.12, instant: 0 };
/**
 * Adds the duration to each description while the label stays short: `fast` is described as its
 * label followed by `(0.12s)`. Each option value must have an entry in `REBOUND_SECONDS`.
 */
const reboundSpeeds = (t: TranslateFn) =>
  optionsOf({
    slow: t('stage.behaviour.slow', '慢速'),
    normal: t('stage.behaviour.medium', '中速'),
    fast: t('stage.behaviour.fast', '快速'),
    instant: t('stage.behaviour.instant', '瞬间'),
  }).map((speed) => ({
    ...speed,
    description: `${speed.label} (${REBOUND_SECONDS[speed.value]}s)`,
  }));

/** A target zone to the right of the sticker, and as large. The schema keeps the zone's centre in the box. */
const zoneBeside = ({ transform: { x, y, w, h } }: StageEntity) =>
  StageTargetZoneSchema.parse({ x: x + 0.25, y, w: w || undefined, h: h || undefined });

/**
 * The stored config, or a complete default for a sticker that has none. The default is built on
 * each call and reaches the sticker only through an edit. Its zone depends on the sticker's
 * position: with x = 0.3 the schema is given 0.55 as the zone's x. The empty `radialPivot` object
 * lets the schema fill in the pivot's own defaults.
 */
const dragOf = (entity: StageEntity): StageDraggableConfig =>
  entity.draggable ?? StageDraggableConfigSchema.parse({ targetZone: zoneBeside(entity), radialPivot: {} });

/**
 * Switching dragging off only sets `enabled` to false and hides the other controls, so the earlier
 * settings are there again when it is switched back on. A rebound mode is saved along with
 * `reboundOnRelease`: `on_miss` gives true, `none` gives false. Choosing `none` hides the speed
 * row but leaves the speed and its duration as they were.
 */
export function StageInspectorDraggableSection({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const drag = dragOf(entity);
  // Uses the same `dragOf` as the display, so the first edit of a sticker without a config builds
  // on the defaults on screen, not on an empty object.
  const edit = editField(update, 'draggable', dragOf);
  return (
    <Section
      title={t('stage.inspector.group_draggable', '手势与拖拽物理')}
      status={drag.enabled ? t('stage.behaviour.on', '已启用') : t('stage.behaviour.off', '未开启')}
      isActive={drag.enabled}
      defaultCollapsed={!drag.enabled}
    >
      <PropertyRow label={t('stage.inspector.draggable_enable', '手势移动')}>
        <Checkbox checked={drag.enabled} onChange={(enabled) => edit({ enabled })}>
          {t('stage.inspector.draggable_enable_label', '允许手势按住拖拽/旋转')}
        </Checkbox>
      </PropertyRow>
      {drag.enabled && (
        <>
          <SelectRow
            label={t('stage.inspector.motion_type', '移动类型')}
            value={drag.type}
            options={motions(t)}
            onChange={(type) => edit({ type })}
          />
          {drag.type === 'rotate' ? (
            <StageInspectorRotateConfig drag={drag} edit={edit} />
          ) : (
            <StageInspectorTranslateConfig drag={drag} edit={edit} entity={entity} />
          )}
          <PropertyRow label={t('stage.inspector.rebound_mode', '松手回弹')}>
            <SegmentedControl
              options={reboundModes(t)}
              value={drag.reboundMode}
              onChange={(reboundMode) => edit({ reboundMode, reboundOnRelease: reboundMode !== 'none' })}
            />
          </PropertyRow>
          {drag.reboundMode !== 'none' && (
            <PropertyRow label={t('stage.inspector.rebound_speed', '回弹速度')}>
              <SegmentedControl
                options={reboundSpeeds(t)}
                value={drag.reboundSpeed}
                onChange={(reboundSpeed) => edit({ reboundSpeed, reboundDurationSec: REBOUND_SECONDS[reboundSpeed] })}
              />
            </PropertyRow>
          )}
        </>
      )}
    </Section>
  );
}

/**
 * Shared by the two motion editors. `edit` takes patches of the drag config, not of the sticker,
 * and each editor narrows it further to the part it changes.
 */
interface MotionProps {
  drag: StageDraggableConfig;
  edit: Edit<StageDraggableConfig>;
}

/**
 * `damping` can be absent even when a drag config is stored, so the fallback is needed here as
 * well as in `dragOf`.
 */
const dampingOf = ({ damping }: StageDraggableConfig) => damping ?? StageDampingConfigSchema.parse({});

/**
 * Controls for free movement. The overlap threshold and the damping fold appear only while the
 * target zone is enabled; disabling the zone patches just its `enabled` flag and leaves threshold
 * and damping untouched.
 */
function StageInspectorTranslateConfig({ drag, edit, entity }: MotionProps & { entity: StageEntity }) {
  const { t } = useLanguage();
  // Defined inside the component because the fallback zone is placed from this sticker's
  // transform. A stored drag config may lack a zone, in which case the checkbox and the first zone
  // edit both use the one beside the sticker.
  const zoneOf = ({ targetZone }: StageDraggableConfig) => targetZone ?? zoneBeside(entity);
  const zone = zoneOf(drag);
  const damping = dampingOf(drag);
  // A zone patch passes through two editors: it becomes a change of `targetZone`, which in turn
  // becomes a change of `draggable` on the sticker.
  const editZone = editField(edit, 'targetZone', zoneOf);
  const editDamping = editField(edit, 'damping', dampingOf);
  const intensityLabel = t('stage.inspector.damping_intensity', '阻尼力度');
  return (
    <>
      <PropertyRow label={t('stage.inspector.target_zone', '目标终点')}>
        <Checkbox checked={zone.enabled} onChange={(enabled) => editZone({ enabled })}>
          {t('stage.behaviour.use_target_zone', '启用目标判定区 (画布绿色目标框)')}
        </Checkbox>
      </PropertyRow>
      {zone.enabled && (
        <>
          <PropertyRow label={t('stage.inspector.snap_overlap', '吸附与阈值')}>
            <Checkbox checked={zone.snapOnOverlap} onChange={(snapOnOverlap) => editZone({ snapOnOverlap })}>
              {t('stage.behaviour.snap', '自动吸附')}
            </Checkbox>
            <Measure
              before={t('stage.behaviour.overlap', '重合度:')}
              min={0.1}
              max={1}
              step={0.05}
              value={zone.overlapThreshold}
              onCommit={(overlapThreshold) => editZone({ overlapThreshold })}
            />
          </PropertyRow>
          <Fold
            title={t('stage.behaviour.advanced_feel_damping', '高级手感与物理阻尼')}
            isInUse={damping.enabled}
            inUseLabel={t('stage.behaviour.use', '配置中 (已开启)')}
            openLabel={t('stage.behaviour.adjust', '展开调优')}
          >
            <PropertyRow label={t('stage.inspector.damping_enable', '走廊阻尼')}>
              <Checkbox checked={damping.enabled} onChange={(enabled) => editDamping({ enabled })}>
                {t('stage.behaviour.heavier_further_strays', '开启起终点阻尼 (偏离加重)')}
              </Checkbox>
            </PropertyRow>
            {damping.enabled && (
              <PropertyRow label={intensityLabel}>
                <DebouncedRangeField
                  ariaLabel={intensityLabel}
                  min={1}
                  max={10}
                  value={damping.intensity}
                  onCommit={(intensity) => editDamping({ intensity })}
                />
                <output className="unity-unit">{damping.intensity}</output>
              </PropertyRow>
            )}
          </Fold>
        </>
      )}
    </>
  );
}

/**
 * Horizontal pivot positions, measured from the centre at 0. They all lie on the line `pivotY` =
 * 0, so picking one also resets `pivotY` to 0.
 */
const pivots = (t: TranslateFn) => [
  { value: -0.5, label: t('stage.behaviour.left', '左侧') },
  { value: 0, label: t('stage.behaviour.center', '中心') },
  { value: 0.5, label: t('stage.behaviour.right', '右侧') },
];
/**
 * How far a stored pivot may lie from a preset and still light it up. The comparison is strict, so
 * a `pivotX` of exactly 0.05 no longer counts as the centre.
 */
const PIVOT_TOLERANCE = 0.05;
/**
 * `as const` keeps the values as literal types, so they can be stored as a `direction` without a
 * cast.
 */
const directions = (t: TranslateFn) =>
  [
    { value: 'clockwise', label: t('stage.behaviour.clockwise', '顺时针'), icon: <RotateCw /> },
    { value: 'counter_clockwise', label: t('stage.behaviour.counter', '逆时针'), icon: <RotateCcw /> },
  ] as const;
/**
 * Shortcuts for the angle slider. Each value lies within its range of 10 to 360 and on its step of
 * 5, so slider and chips can show the same angle.
 */
const ANGLES = [45, 90, 180, 360].map((value) => ({ value, label: `${value}°` }));

const pivotOf = ({ radialPivot }: StageDraggableConfig) => radialPivot ?? StageRadialPivotSchema.parse({});
/**
 * The two fields from which `targetAngleDeg` is derived. Change them through `turn`, not through a
 * plain `editPivot`, or the derived angle goes stale.
 */
type Turn = Pick<ReturnType<typeof pivotOf>, 'direction' | 'maxAngleDeg'>;

function StageInspectorRotateConfig({ drag, edit }: MotionProps) {
  const { t } = useLanguage();
  const { pivotX, pivotY, direction, maxAngleDeg } = pivotOf(drag);
  const editPivot = editField(edit, 'radialPivot', pivotOf);
  // Saves a new direction or angle together with the signed `targetAngleDeg`. It works from the
  // latest pivot, not the rendered one, because the slider commits with a delay and the other
  // field may have changed meanwhile.
  const turn = (change: Partial<Turn>) =>
    editPivot((latest) => {
      // Merges first because `change` usually holds one of the two fields while the sign and the
      // size need both. With a latest pivot of `counter_clockwise` and 90, a change to 180 gives a
      // target of -180; switching that to `clockwise` gives 180.
      const next = { ...latest, ...change };
      return { ...change, targetAngleDeg: next.direction === 'clockwise' ? next.maxAngleDeg : -next.maxAngleDeg };
    });
  // Both axes must be within the tolerance, hence the larger of the two distances. A pivot of
  // (0.47, 0.02) has a largest distance of 0.03 from the right preset and matches it; (0.3, 0) is
  // 0.2 away from the nearest one, so `preset` is undefined and no option is passed as selected.
  const preset = pivots(t).find(({ value }) => Math.max(Math.abs(pivotX - value), Math.abs(pivotY)) < PIVOT_TOLERANCE);
  const angleLabel = t('stage.inspector.pivot_max_angle', '旋转角度');
  return (
    <>
      <Note tone="info">
        {t('stage.behaviour.pivot_hint', '提示：选择旋转轴心与方向，拖拽即可平滑输出 0~1 进度并驱动动画。')}
      </Note>
      <PropertyRow label={t('stage.inspector.pivot_preset', '轴心位置')}>
        <SegmentedControl
          options={pivots(t)}
          value={preset?.value}
          onChange={(x) => editPivot({ pivotX: x, pivotY: 0 })}
        />
      </PropertyRow>
      <PropertyRow label={t('stage.inspector.pivot_direction', '旋转方向')}>
        <SegmentedControl options={directions(t)} value={direction} onChange={(next) => turn({ direction: next })} />
      </PropertyRow>
      <PropertyRow label={angleLabel}>
        <div className="unity-slider-input">
          <DebouncedRangeField
            ariaLabel={angleLabel}
            min={10}
            max={360}
            step={5}
            value={maxAngleDeg}
            onCommit={(angle) => turn({ maxAngleDeg: angle })}
          />
          <output className="unity-unit">{maxAngleDeg}°</output>
        </div>
        <PresetChipRow
          options={ANGLES}
          isActive={(angle) => angle === maxAngleDeg}
          onSelect={(angle) => turn({ maxAngleDeg: angle })}
        />
      </PropertyRow>
    </>
  );
}
