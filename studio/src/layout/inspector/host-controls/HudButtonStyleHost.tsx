import { IconPicker } from '#studio/components/icons/index.ts';
import { ColorPickerInput, DebouncedTextField, SegmentedControl } from '#studio/components/inputs/index.ts';
import { VideoAssetPicker } from '#studio/layout/assets/VideoAssetPicker.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { allowedModesFromConfig, type HudButtonStyle, readHudButtonStyle } from './hudButtonStyle.ts';
import { type HostInspectorProps, registerHostInspectorComponent } from '#studio/registries/host-inspector/registry.ts';

const MODE_LABELS = {
  icon: ['hudButton.mode_icon', '图标', '使用官方图标库的图标（宿主统一绘制）'],
  texture: ['hudButton.mode_texture', '贴图', '使用图片素材作为按钮外观（宿主统一绘制）'],
  custom: ['hudButton.mode_custom', '自定义', '内容与样式由扩展自己绘制'],
} as const;

const SPANS = [
  { value: 0, label: '声明', description: '跟随扩展声明的占格数' },
  { value: 1, label: '1 格', description: '占 1 格宽' },
  { value: 2, label: '2 格', description: '占 2 格宽' },
  { value: 3, label: '3 格', description: '占 3 格宽' },
];

function HudButtonStyleHost({ value, onChange, context, config, label = '按钮外观' }: HostInspectorProps) {
  const modes = allowedModesFromConfig(config);
  const style = readHudButtonStyle(value ?? { mode: config.defaultMode }, modes);
  const change = (changed: Partial<HudButtonStyle>) => onChange({ ...style, ...changed });
  const images = context.resources?.images;
  return (
    <div className="prop-rows">
      <PropertyRow label={label}>
        <SegmentedControl
          options={modes.map((mode) => {
            const [key, name, description] = MODE_LABELS[mode];
            return { value: mode, label: context.t(key, name), description };
          })}
          value={style.mode}
          onChange={(mode) => change({ mode })}
        />
      </PropertyRow>
      {style.mode === 'icon' && (
        <PropertyRow label="图标">
          <IconPicker value={style.icon ?? ''} onChange={(icon) => change({ icon })} />
          <span className="prop-caption">{style.icon || '（未选择，扩展用内置默认图标）'}</span>
        </PropertyRow>
      )}
      {style.mode === 'custom' && (
        <PropertyRow label="文案" help="占位由视图声明">
          <DebouncedTextField
            value={style.label ?? ''}
            onCommit={(text) => change({ label: text })}
            placeholder="扩展自定义内容（可选）"
            ariaLabel="文案"
          />
        </PropertyRow>
      )}
      {style.mode === 'texture' && (
        <PropertyRow label="贴图">
          {images ? (
            <VideoAssetPicker
              root={images}
              kind="images"
              value={style.texture ?? ''}
              onChange={(texture) => change({ texture })}
              emptyLabel="— 未选择贴图 —"
            />
          ) : (
            <span className="prop-caption">未加载资源</span>
          )}
        </PropertyRow>
      )}
      <PropertyRow label="占位宽度">
        <SegmentedControl
          options={SPANS}
          value={style.span ?? 0}
          onChange={(span) => change({ span: span || undefined })}
        />
      </PropertyRow>
      <PropertyRow label="颜色">
        <ColorPickerInput value={style.color ?? ''} onChange={(color) => change({ color: color || undefined })} />
        <span className="prop-caption">{style.color ?? '（空 = 语义色）'}</span>
      </PropertyRow>
    </div>
  );
}

export function registerHudButtonStyleHostInspector(): void {
  registerHostInspectorComponent({ id: 'hud-button-style', title: '按钮外观', render: HudButtonStyleHost });
}
