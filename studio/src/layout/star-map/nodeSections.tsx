/**
 * The settings of the chart's scene cards, of the fog over scenes not reached yet, and of the button that opens the
 * chapters.
 */
import { IconPicker } from '#studio/components/icons/IconPicker.tsx';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { DebouncedRangeField } from '#studio/components/inputs/DebouncedFields.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { CollapsibleSection } from './CollapsibleSection.tsx';
import {
  AssetRow,
  CheckRow,
  Color,
  ColorPairRow,
  NumberField,
  pixels,
  PresetRow,
  Row,
  ScaleModeRow,
  TextRow,
  Tiers,
  useNamedValues,
} from './rows.tsx';
import { useStarMap } from './starMapFields.ts';

/**
 * Each row holds a dictionary key, its Chinese fallback, a width and a height. `as const` keeps
 * the rows as tuples, so the sizes stay numbers when they are taken apart. The second row becomes
 * the size text `180×110px` and the patch `{ nodeWidth: 180, nodeHeight: 110 }`. No row sets
 * `signs`, so `findTier` compares both fields: a card of 180 by 120 shows no tier as chosen. Keep
 * new sizes within the ranges of the two number fields below, 80 to 400 and 40 to 300.
 */
const CARD_SIZES = (
  [
    ['tier_compact', '紧凑', 140, 85],
    ['tier_standard', '标准', 180, 110],
    ['tier_large', '大屏', 240, 150],
  ] as const
).map(([name, label, nodeWidth, nodeHeight]) => ({
  name,
  label,
  size: `${nodeWidth}×${nodeHeight}px`,
  patch: { nodeWidth, nodeHeight },
}));

/**
 * Most rows get only a field name and do their own reading and writing through `useStarMap`; the
 * section itself reads the star map just to decide whether the label's size and colour are shown.
 * Hiding these two rows leaves their values stored, so they come back unchanged when the label is
 * switched on again. `useNamedValues` is a hook called amid the markup, so it must stay outside
 * the `nodeShowLabel` condition, or the order of hooks would change between renders.
 */
export function StarMapNodeSection() {
  // Needs a `StarMapContext` provider above it that holds a star map, since `useStarMap` asserts
  // that the value isn't null.
  const { starMap, text } = useStarMap();
  return (
    <CollapsibleSection sectionKey="node" title={text('section_node', '场景节点样式')}>
      <Row name="node_size" label="节点尺寸">
        <Tiers tiers={CARD_SIZES} />
        <NumberField field="nodeWidth" mark={text('width', '宽')} title={text('width', '宽')} min={80} max={400} />
        <NumberField field="nodeHeight" mark={text('height', '高')} title={text('height', '高')} min={40} max={300} />
      </Row>
      <PresetRow field="nodeBorderWidth" name="border_width" label="边框粗细" presets={pixels(1, 2, 3, 4)} max={20} />
      <ColorPairRow
        fields={['nodeBorderColor', 'nodeActiveBorderColor']}
        state="unlocked"
        name="node_colors"
        label="边框颜色"
      />
      <CheckRow field="nodeShowLabel" name="node_show_label" label="显示文字" />
      {starMap.nodeShowLabel && (
        <>
          <PresetRow
            field="nodeLabelFontSize"
            name="node_label_font_size"
            label="文字字号"
            presets={pixels(9, 11, 13, 15)}
            min={6}
            max={72}
          />
          <Row name="node_label_color" label="文字颜色">
            <Color field="nodeLabelColor" note={text('note_label', '节点标签')} />
          </Row>
        </>
      )}
      <PresetRow
        field="nodePadding"
        name="node_padding"
        label="内边距"
        presets={useNamedValues({ tier_compact: 4, tier_standard: 8, tier_loose: 14 })}
        max={80}
      />
      <ScaleModeRow field="unlockedCoverScaleMode" name="unlocked_cover_scale_mode" />
      <AssetRow field="unlockedCoverAssetId" name="unlocked_cover_select" label="解锁封面" />
    </CollapsibleSection>
  );
}

/**
 * The two checkboxes share one line, so they call `setItem` themselves instead of each taking a
 * `CheckRow`. The grey filter is stored as a fraction from 0 to 1 and only shown as a percentage;
 * rounding hides floating-point remains, as 0.55 * 100 gives 55.00000000000001 but shows 55%. Its
 * commits pass `true`, so a drag of the slider can be undone in one step, while each checkbox
 * change is a step of its own.
 */
export function StarMapLockedSection() {
  const { starMap, setItem, text } = useStarMap();
  return (
    <CollapsibleSection sectionKey="locked" title={text('section_locked', '剧情防剧透迷雾')}>
      <div className="flex flex-wrap gap-x-4">
        <Checkbox
          label={text('locked_hidden', '路径图隐藏未解锁节点')}
          checked={starMap.lockedHidden}
          onChange={(lockedHidden) => setItem({ lockedHidden })}
        >
          {text('locked_hidden_short', '路径图隐藏')}
        </Checkbox>
        <Checkbox
          label={text('locked_chapter_hidden', '章节大纲隐藏未解锁章节')}
          checked={starMap.lockedChapterHidden}
          onChange={(lockedChapterHidden) => setItem({ lockedChapterHidden })}
        >
          {text('locked_chapter_hidden_short', '章节隐藏')}
        </Checkbox>
      </div>
      <CheckRow field="lockedShowLabel" name="locked_show_label" label="显示标题" />
      {starMap.lockedShowLabel && (
        <TextRow
          field="lockedLabel"
          name="locked_label"
          label="占位标题"
          placeholder={text('locked_label_placeholder', '留空显示 ???')}
        />
      )}
      <ScaleModeRow field="lockedCoverScaleMode" name="locked_cover_scale_mode" />
      <AssetRow field="lockedCoverAssetId" name="locked_cover_select" label="未解锁封面" />
      <Row name="locked_overlay_color" label="遮罩颜色">
        <Color field="lockedOverlayColor" note={text('note_overlay', '遮罩层')} />
      </Row>
      <Row name="locked_filter_grayscale" label="去色滤镜">
        <DebouncedRangeField
          ariaLabel={text('locked_filter_grayscale', '未解锁去色滤镜')}
          max={1}
          step={0.1}
          value={starMap.lockedFilterGrayscale}
          onCommit={(lockedFilterGrayscale) => setItem({ lockedFilterGrayscale }, true)}
        />
        <span className="unity-unit w-8 text-right">{Math.round(starMap.lockedFilterGrayscale * 100)}%</span>
      </Row>
    </CollapsibleSection>
  );
}

/**
 * Shows one further row for the chosen mode: an icon, a text or a picture. A change of mode
 * patches the mode alone, so what was set for the other modes is kept for a later switch back.
 * Width and height apply to every mode and are therefore outside the conditions.
 */
export function StarMapChapterButtonSection() {
  // The mode names live under `hudButton.`, which `text` can't reach because it puts
  // `left_sidebar.starmap.` before each key.
  const { t } = useLanguage();
  const { starMap, setItem, text } = useStarMap();
  // Its type also types the segmented control, so an option's value must be a mode that the star
  // map's model knows.
  const mode = starMap.chapterBtnMode;
  return (
    <CollapsibleSection
      sectionKey="chapterBtn"
      title={text('section_chapter_btn', '章节按钮')}
      defaultCollapsed={false}
    >
      <Row name="chapter_btn_mode" label="按钮模式">
        <SegmentedControl<typeof mode>
          options={[
            {
              value: 'icon',
              label: t('hudButton.mode_icon', '图标'),
              description: text('icon_hint', '使用官方图标库的图标'),
            },
            {
              value: 'texture',
              label: t('hudButton.mode_texture', '贴图'),
              description: text('texture_hint', '使用图片素材作为按钮外观'),
            },
            {
              value: 'button',
              label: t('hudButton.mode_custom', '自定义'),
              description: text('button_hint', '显示文字，样式由作品主题决定'),
            },
          ]}
          value={mode}
          onChange={(chapterBtnMode) => setItem({ chapterBtnMode })}
        />
      </Row>
      {mode === 'icon' && (
        <Row name="chapter_btn_icon" label="按钮图标">
          <IconPicker
            value={starMap.chapterBtnIconName}
            onChange={(chapterBtnIconName) => setItem({ chapterBtnIconName })}
          />
        </Row>
      )}
      {mode === 'button' && <TextRow field="chapterBtnText" name="chapter_btn_text" label="按钮名字" />}
      {mode === 'texture' && (
        <AssetRow
          field="chapterBtnIconAssetId"
          name="chapter_btn_texture"
          label="按钮贴图"
          emptyLabel={text('no_texture', '— 无贴图 —')}
        />
      )}
      <Row name="chapter_btn_width" label="按钮宽">
        <NumberField field="chapterBtnWidth" title={text('chapter_btn_width', '按钮宽 (px)')} min={10} max={500} />
      </Row>
      <Row name="chapter_btn_height" label="按钮高">
        <NumberField field="chapterBtnHeight" title={text('chapter_btn_height', '按钮高 (px)')} min={10} max={500} />
      </Row>
    </CollapsibleSection>
  );
}
