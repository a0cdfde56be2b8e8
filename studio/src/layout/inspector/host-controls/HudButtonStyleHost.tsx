/*
 * Edits the look of a HUD button as one object: its mode, the icon, text or texture belonging to
 * that mode, its width and its color. Each render reads the stored value within the modes that the
 * config allows, and the mode decides which detail row is drawn. An input reports just its own
 * field, which is merged into the whole style before it goes to onChange. The component keeps no
 * state, so an edit shows once the new value comes back through the props.
 */
import { IconPicker } from '#studio/components/icons/IconPicker.tsx';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { VideoAssetPicker } from '#studio/layout/assets/VideoAssetPicker.tsx';
import { type HostInspectorProps, registerHostInspectorComponent } from '#studio/registries/host-inspector/registry.ts';
import { allowedModesFromConfig, type HudButtonStyle, readHudButtonStyle } from './hudButtonStyle.ts';

/**
 * Name and hint of each mode, passed to t beside keys built from the mode, such as
 * hudButton.mode_icon and hudButton.icon_hint. A mode without an entry here would break the
 * destructuring in the render.
 */
const MODE_LABELS = {
  icon: ['图标', '使用官方图标库的图标（宿主统一绘制）'],
  texture: ['贴图', '使用图片素材作为按钮外观（宿主统一绘制）'],
  custom: ['自定义', '内容与样式由扩展自己绘制'],
} as const;

/**
 * A function and not a constant, since the texts need the current t. Picking 0 sets the span to
 * undefined, which leaves the width to the extension; the others ask for 1 to 3 cells.
 */
const spanOptions = (t: TranslateFn) => [
  {
    value: 0,
    label: t('hudButton.span_own', '声明'),
    description: t('hudButton.span_own_hint', '跟随扩展声明的占格数'),
  },
  ...[1, 2, 3].map((n) => ({
    value: n,
    label: t('hudButton.span_cells', '{n} 格', { n }),
    description: t('hudButton.span_cells_hint', '占 {n} 格宽', { n }),
  })),
];

function HudButtonStyleHost({ value, onChange, context, config, label }: HostInspectorProps) {
  const { t } = context;
  const modes = allowedModesFromConfig(config);
  // Only a missing value brings in the config's default mode. With icon and custom allowed, a
  // stored mode texture is read as icon, and a span of 7.6 as 3.
  const style = readHudButtonStyle(value ?? { mode: config.defaultMode }, modes);
  // Builds on the style as read and not on the raw value, so the first edit also stores the
  // corrections. Changing the mode clears nothing here.
  const change = (changed: Partial<HudButtonStyle>) => onChange({ ...style, ...changed });
  // May be missing, in which case the texture row shows a caption in place of the picker.
  const images = context.resources?.images;
  return (
    <div className="prop-rows">
      <PropertyRow label={label ?? t('left_sidebar.controls.hud_button_style', '按钮外观')}>
        <SegmentedControl
          options={modes.map((mode) => {
            const [name, description] = MODE_LABELS[mode];
            return {
              value: mode,
              label: t(`hudButton.mode_${mode}`, name),
              description: t(`hudButton.${mode}_hint`, description),
            };
          })}
          value={style.mode}
          onChange={(mode) => change({ mode })}
        />
      </PropertyRow>
      {style.mode === 'icon' && (
        <PropertyRow label={t('hudButton.mode_icon', '图标')}>
          <IconPicker value={style.icon ?? ''} onChange={(icon) => change({ icon })} />
          <span className="prop-caption">{style.icon || t('hudButton.no_icon', '（未选择，扩展用内置默认图标）')}</span>
        </PropertyRow>
      )}
      {style.mode === 'custom' && (
        <PropertyRow label={t('hudButton.text', '文案')} help={t('hudButton.text_help', '占位由视图声明')}>
          <DebouncedTextField
            value={style.label ?? ''}
            onCommit={(text) => change({ label: text })}
            placeholder={t('hudButton.text_placeholder', '扩展自定义内容（可选）')}
            ariaLabel={t('hudButton.text', '文案')}
          />
        </PropertyRow>
      )}
      {style.mode === 'texture' && (
        <PropertyRow label={t('hudButton.mode_texture', '贴图')}>
          {images ? (
            <VideoAssetPicker
              root={images}
              kind="images"
              value={style.texture ?? ''}
              onChange={(texture) => change({ texture })}
              emptyLabel={t('hudButton.no_texture', '— 未选择贴图 —')}
            />
          ) : (
            <span className="prop-caption">{t('hudButton.no_resources', '未加载资源')}</span>
          )}
        </PropertyRow>
      )}
      <PropertyRow label={t('hudButton.span', '占位宽度')}>
        <SegmentedControl
          options={spanOptions(t)}
          value={style.span ?? 0}
          onChange={(span) => change({ span: span || undefined })}
        />
      </PropertyRow>
      <PropertyRow label={t('hudButton.color', '颜色')}>
        <ColorPickerInput value={style.color ?? ''} onChange={(color) => change({ color: color || undefined })} />
        <span className="prop-caption">{style.color ?? t('hudButton.no_color', '（空 = 语义色）')}</span>
      </PropertyRow>
    </div>
  );
}

export function registerHudButtonStyleHostInspector(): void {
  registerHostInspectorComponent({ id: 'hud-button-style', title: '按钮外观', render: HudButtonStyleHost });
}
