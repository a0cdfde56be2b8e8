/*
 * Draws the controls that place a sticker: its anchor, scaling, click-through, angle and layer.
 * The values shown come from `entity`, and edits leave through `update`. An edit that builds on
 * the current transform is passed as a function, so it starts from the latest sticker and not from
 * the drawn one; plain fields go as patches. A canvas gets the anchor row and a fixed note on its
 * layer instead of the other controls. The stage session supplies the layout boxes and the
 * canvases to choose from.
 */
import { resolveEntityTargetBox, setStageEntityResponsiveSizing } from '#core';
import type { StageEntity } from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getStageSession, useStageSession } from '#studio/layout/stage/session/session.ts';
import type { StickerPatch } from '#studio/state/stages/stickers.ts';
import { canvasRatioOf } from '../kinds/CanvasInspector.tsx';
import type { StickerSectionProps } from './edits.ts';
import { Measure, Section, SelectRow } from './rows.tsx';

/** Rotates a sticker. Passing `layoutMode` too keeps a button in the theme's layout. */
function rotateSticker({ transform, layoutMode }: StageEntity, degrees: number): StickerPatch {
  // Angles from 0 to 360 stay as typed, so 360 isn't turned into 0. Others wrap: -90 gives -90 +
  // 360 = 270, and 450 gives 90. The added 360 is needed because `%` keeps the sign of a negative
  // number.
  const rotation = degrees >= 0 && degrees <= 360 ? degrees : ((degrees % 360) + 360) % 360;
  // The old transform is spread first, so position and size go along with the new angle. Outside
  // the theme's layout, `layoutMode` is left out of the patch altogether.
  return { transform: { ...transform, rotation }, ...(layoutMode === 'layout' && { layoutMode }) };
}

/**
 * Switches scaling with the reference box on or off. The box is resolved from the session at the
 * moment of the edit, not at render, and just the transform of core's result goes into the patch.
 */
function setResponsive(sticker: StageEntity, isResponsive: boolean): StickerPatch {
  const { layoutBoxes, entities } = getStageSession();
  const box = resolveEntityTargetBox(sticker, layoutBoxes, entities);
  return { transform: setStageEntityResponsiveSizing(sticker, isResponsive, box).transform };
}

export function TransformSection({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const isCanvas = entity.type === 'canvas';
  // In the theme's layout, scaling and the anchor are locked, while click-through, angle and layer
  // stay editable.
  const isLaidOut = entity.layoutMode === 'layout';
  return (
    <Section title={t('stage.inspector.group_transform', '空间与图层定位')}>
      <AnchorRow entity={entity} update={update} />
      {isCanvas ? (
        <PropertyRow label={t('stage.inspector.layer', '层级基准')}>
          <span className="unity-unit">{t('stage.inspector.z', 'Z轴:')}</span>
          <span
            className="prop-status"
            title={t('stage.inspector.canvas_tray_other', '画布组件作为全局定位基准托盘，物理层级永远保持最低')}
          >
            {t('stage.inspector.always_bottom', '底层基准 (固定置底)')}
          </span>
        </PropertyRow>
      ) : (
        <>
          <PropertyRow label={t('stage.inspector.behavior', '交互与约束')}>
            <Checkbox
              title={
                isLaidOut
                  ? t(
                      'stage.inspector.layout_mode_size',
                      '排版模式尺寸统一跟随主题「选项风格」（大小划一）；切回自由模式后可改',
                    )
                  : t(
                      'stage.inspector.scales_area_placed',
                      '开启后尺寸跟随当前参考区缩放；关闭后保持固定逻辑宽高，切换设备不改变尺寸',
                    )
              }
              checked={entity.transform.lockAspectRatio}
              disabled={isLaidOut}
              onChange={(isOn) => update((latest) => setResponsive(latest, isOn))}
            >
              {t('stage.inspector.scale', '等比缩放')}
            </Checkbox>
            <Checkbox
              title={t('stage.inspector.purely_decorative_clicks', '开启后作为纯装饰呈现，点击手势直接穿透到底层')}
              checked={entity.ignoreEvents}
              onChange={(ignoreEvents) => update({ ignoreEvents })}
            >
              {t('stage.inspector.click_through', '点击穿透')}
            </Checkbox>
          </PropertyRow>
          <PropertyRow label={t('stage.inspector.rotation_z', '旋转/层级')}>
            <Measure
              before={t('stage.inspector.angle', '旋转:')}
              title={t('stage.inspector.rotation_angle', '旋转角度 (0~360°)')}
              value={entity.transform.rotation}
              onCommit={(degrees) => update((latest) => rotateSticker(latest, degrees))}
            />
            <Measure
              before={t('stage.inspector.z', 'Z轴:')}
              value={entity.zIndex}
              onCommit={(zIndex) => update({ zIndex })}
            />
          </PropertyRow>
        </>
      )}
    </Section>
  );
}

/**
 * Lets one select value carry both `anchorMode` and `anchorCanvasId`: the id "c1" becomes
 * "canvas:c1", and `slice` cuts the prefix off again. It also keeps canvas ids apart from
 * "reference" and "device".
 */
const ON_CANVAS = 'canvas:';

/** Chooses the sticker's box. Positions are shares of the box, so the sticker takes the same place in the new one. */
function AnchorRow({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const entities = useStageSession((session) => session.entities);
  // A canvas is offered no canvases, so this row can't anchor it to itself or to another one.
  const canvases = entity.type === 'canvas' ? [] : entities.filter(({ type }) => type === 'canvas');
  const { anchorMode, anchorCanvasId } = entity;
  const isLaidOut = entity.layoutMode === 'layout';
  return (
    <SelectRow<string>
      label={t('stage.inspector.anchor_mode', '定位基准')}
      disabled={isLaidOut}
      title={
        isLaidOut
          ? t('stage.inspector.layout_mode_placed', '排版模式统一锚定设备屏幕（块内坐标系一致）；切回自由模式后可改')
          : undefined
      }
      value={anchorMode === 'canvas' && anchorCanvasId ? ON_CANVAS + anchorCanvasId : anchorMode}
      options={[
        { value: 'reference', label: t('stage.inspector.anchor_reference', '跟随视频画面') },
        { value: 'device', label: t('stage.inspector.anchor_device', '固定设备全屏 (HUD)') },
        ...canvases.map((canvas) => ({
          value: ON_CANVAS + canvas.id,
          label: t('stage.inspector.canvas', '相对于画布: {name} ({canvasRatio})', {
            name: canvas.name,
            canvasRatio: canvasRatioOf(canvas),
          }),
          group: t('stage.inspector.canvases', '自定义画布基准'),
        })),
      ]}
      onChange={(anchor) =>
        update(
          anchor === 'reference' || anchor === 'device'
            ? { anchorMode: anchor, anchorCanvasId: undefined }
            : { anchorMode: 'canvas', anchorCanvasId: anchor.slice(ON_CANVAS.length) },
        )
      }
    />
  );
}
