import { Info, Music, SlidersHorizontal } from 'lucide-react';
import type { InteractionLayout, PloqTheme } from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { SliderInput } from '#studio/components/inputs/SliderInput.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { WorkAssetPicker } from '#studio/layout/assets/WorkAssetPicker.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { useOpenWork, useWork } from '#studio/state/document/openWork.ts';
import { activeInteractionTheme, withThemeBgm, withThemeLayout } from '#studio/state/themes/edits.ts';
import { THEME_PRESETS, type ThemePreset } from '#studio/state/themes/presets.ts';

type LayoutPatch = Partial<InteractionLayout>;

/** The default look and music of interactions. */
export function ThemesPane() {
  const theme = activeInteractionTheme(useWork(({ main }) => main.themes));
  return (
    <>
      <LayoutSection theme={theme} />
      <MusicSection theme={theme} />
    </>
  );
}

function LayoutSection({ theme }: { theme: PloqTheme }) {
  const { t } = useLanguage();
  const work = useOpenWork();
  const update = (patch: LayoutPatch, coalesceKey?: string) =>
    work.edit((latest) => withThemeLayout(latest, theme.id, patch), { coalesceKey });
  /** Quick changes of one setting, as in the drag of a slider, are one undo step. */
  const adjust = (patch: LayoutPatch) => update(patch, `theme-layout:${Object.keys(patch).join()}`);
  const apply = ({ layout }: ThemePreset, name: string) => {
    update(layout);
    notify('success', t('left_sidebar.themes.applied', '已应用「{name}」排版样式', { name }), { id: 'theme-preset' });
  };
  const openDesigner = () =>
    dialogRegistry.open('builtin.dialog.interactionLayout', {
      layout: activeInteractionTheme(work.current?.main.themes).layout,
      resources: work.current?.resources ?? null,
      onUpdate: adjust,
      scopeLabel: t('left_sidebar.themes.scope_active', '当前激活主题（所有继承的节点跟随此配置）'),
    });
  return (
    <>
      <h3 className="work-settings-heading">
        {t('left_sidebar.themes.layout_section', '交互节点排版')} <small>PRESETS</small>
      </h3>
      <p className="work-settings-note">
        <Info />{' '}
        {t('left_sidebar.themes.layout_note', '全局默认样式：未单独自定义排版的交互节点均自动套用此主题配置。')}
      </p>
      <div className="look-presets">
        {THEME_PRESETS.map((preset) => {
          const [background, borderColor, color] = preset.swatch;
          const key = `left_sidebar.themes.preset_${preset.id.replace('-', '_')}`;
          const name = t(key, preset.name);
          return (
            <StudioButton key={preset.id} title={t(`${key}_tip`, preset.desc)} onClick={() => apply(preset, name)}>
              <span
                className="look-swatch"
                style={{ borderColor, background: `linear-gradient(90deg, ${background} 50%, ${color} 50%)` }}
              />
              {name}
            </StudioButton>
          );
        })}
      </div>
      <ThemeLayoutQuickControls layout={theme.layout} onChoose={update} onAdjust={adjust} />
      <StudioButton
        title={t(
          'left_sidebar.themes.open_layout_designer_tip',
          '打开高级排版设计器：提供真机沙盒实时 预览，支持对倒计时条、字号、圆角、边框、多列网格及背景材质进行深度配置',
        )}
        onClick={openDesigner}
      >
        <SlidersHorizontal />
        {t('left_sidebar.themes.open_layout_designer', '打开排版设计器')}
      </StudioButton>
    </>
  );
}

const columns = (t: TranslateFn) => [
  { value: 1, label: t('left_sidebar.themes.one_column', '单列纵排') },
  { value: 2, label: t('left_sidebar.themes.two_columns', '双列并排') },
];
const borders = (t: TranslateFn) => [
  { value: 0, label: t('left_sidebar.themes.border_none', '无边框') },
  { value: 1, label: t('left_sidebar.themes.border_thin', '细 1px') },
  { value: 2, label: t('left_sidebar.themes.border_medium', '中 2px') },
];
/** The choices of corner radius. Each stands for all stored radii from `from` up to the next. */
const corners = (t: TranslateFn) => [
  { value: 0, from: 0, label: t('left_sidebar.themes.corners_square', '直角') },
  { value: 4, from: 2, label: t('left_sidebar.themes.corners_soft', '微圆') },
  { value: 8, from: 6, label: t('left_sidebar.themes.corners_round', '圆润') },
  { value: 20, from: 16, label: t('left_sidebar.themes.corners_pill', '胶囊') },
];

interface QuickControlsProps {
  layout: InteractionLayout;
  onChoose: (patch: LayoutPatch) => void;
  onAdjust: (patch: LayoutPatch) => void;
}

function ThemeLayoutQuickControls({ layout, onChoose, onAdjust }: QuickControlsProps) {
  const { t } = useLanguage();
  const colorRow = (
    label: string,
    field: 'optionTextColor' | 'optionBackgroundColor' | 'optionBorderColor' | 'countdownColor',
    switchedOn?: LayoutPatch,
  ) => (
    <PropertyRow label={label}>
      <ColorPickerInput value={layout[field]} onChange={(color) => onAdjust({ [field]: color, ...switchedOn })} />
      <span className="prop-caption">{layout[field]}</span>
    </PropertyRow>
  );
  return (
    <>
      <PropertyRow
        label={t('left_sidebar.themes.row_columns', '排列布局')}
        tooltip={t('left_sidebar.themes.columns_tip', '选项按钮每行显示的个数')}
      >
        <SegmentedControl
          options={columns(t)}
          value={layout.optionsPerRow >= 2 ? 2 : 1}
          onChange={(optionsPerRow) => onChoose({ optionsPerRow })}
        />
      </PropertyRow>
      <PropertyRow
        label={t('inspector.interaction.layout_options_sizing', '宽度模式')}
        tooltip={t(
          'inspector.interaction.layout_sizing_percent_desc',
          '每行按该行选项数等分容器宽度撑满（残行同样铺满不留缺口）；可用最大宽度封顶（如单按钮 60% 屏宽）',
        )}
      >
        <SegmentedControl<InteractionLayout['optionsSizing']>
          options={[
            { value: 'percent', label: t('inspector.interaction.layout_sizing_percent', '百分百') },
            { value: 'px', label: t('inspector.interaction.layout_sizing_px', '像素') },
          ]}
          value={layout.optionsSizing}
          onChange={(optionsSizing) => onChoose({ optionsSizing })}
        />
      </PropertyRow>
      {colorRow(t('inspector.interaction.layout_option_text_color', '文字颜色'), 'optionTextColor')}
      {colorRow(t('left_sidebar.themes.row_fill', '按钮底色'), 'optionBackgroundColor', { optionShowBackground: true })}
      {colorRow(t('inspector.interaction.layout_option_border_color', '边框颜色'), 'optionBorderColor', {
        optionShowBorder: true,
      })}
      <PropertyRow label={t('left_sidebar.starmap.border_width_short', '边框粗细')}>
        <SegmentedControl
          options={borders(t)}
          value={layout.optionBorderWidth > 1 ? 2 : Math.floor(layout.optionBorderWidth)}
          onChange={(width) => onChoose({ optionBorderWidth: width, optionShowBorder: width > 0 })}
        />
      </PropertyRow>
      <PropertyRow label={t('left_sidebar.themes.row_corners', '按钮圆角')}>
        <SegmentedControl
          options={corners(t)}
          value={corners(t).findLast(({ from }) => layout.optionRadius >= from)?.value}
          onChange={(optionRadius) => onChoose({ optionRadius })}
        />
      </PropertyRow>
      {colorRow(t('left_sidebar.themes.row_countdown', '倒计时条'), 'countdownColor')}
    </>
  );
}

function MusicSection({ theme: { id, bgm } }: { theme: PloqTheme }) {
  const { t } = useLanguage();
  const { edit } = useOpenWork();
  const update = (patch: Partial<PloqTheme['bgm']>, coalesceKey?: string) =>
    edit((latest) => withThemeBgm(latest, id, patch), { coalesceKey });
  const loop = t('left_sidebar.themes.bgm_loop_label', '循环');
  const volume = t('left_sidebar.themes.bgm_volume_label', '音量');
  return (
    <>
      <h3 className="work-settings-heading">
        {t('left_sidebar.themes.bgm_section', '主题音乐')} <small>DEFAULT BGM</small>
      </h3>
      <p className="work-settings-note">
        <Music /> {t('left_sidebar.themes.music_order', '优先级：区域连续音乐 > 节点音乐 > 全局主题音乐')}
      </p>
      <PropertyRow label={t('left_sidebar.themes.bgm_resource_label', '资源')}>
        <WorkAssetPicker
          kind="audios"
          value={bgm.audioAssetId}
          searchPlaceholder={t('left_sidebar.themes.bgm_search_placeholder', '选择主题背景音乐...')}
          emptyLabel={t('left_sidebar.themes.bgm_empty_label', '— 无背景音乐 —')}
          onChange={(audioAssetId) => update({ audioAssetId })}
        />
      </PropertyRow>
      <PropertyRow label={loop}>
        <Checkbox label={loop} checked={bgm.loop} onChange={(isOn) => update({ loop: isOn })} />
      </PropertyRow>
      <PropertyRow label={volume}>
        <SliderInput
          title={volume}
          unit="%"
          showInput={false}
          value={bgm.volume}
          disabled={!bgm.audioAssetId}
          onChange={(level) => update({ volume: level }, 'theme-volume')}
        />
      </PropertyRow>
    </>
  );
}
