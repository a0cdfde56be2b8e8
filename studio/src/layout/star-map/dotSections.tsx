/** The settings of the chart's option dots, and of the lines between its nodes. */
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { NumericPresetInput, SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { CollapsibleSection } from './CollapsibleSection.tsx';
import {
  AssetRow,
  CheckRow,
  ColorPairRow,
  NumberField,
  pixels,
  PresetRow,
  Row,
  ScaleModeRow,
  type Tier,
  Tiers,
  useNamedValues,
} from './rows.tsx';
import { useStarMap } from './starMapFields.ts';

/**
 * Builds a tier that sets both sides to one number, so a size of 18 gives `{ dotWidth: 18,
 * dotHeight: 18 }`, a square dot. The number fields in the same row edit width and height apart,
 * which is how a dot becomes oblong.
 */
const dotSize = (name: string, label: string, size: number): Tier => ({
  name,
  label,
  patch: { dotWidth: size, dotHeight: size },
});
/**
 * The sizes must stay within the 4 to 200 that the width and height fields beside them allow, or a
 * tier would set a number that cannot be typed there.
 */
const DOT_SIZES = [
  dotSize('tier_compact', '紧凑', 12),
  dotSize('tier_standard', '标准', 18),
  dotSize('tier_striking', '醒目', 24),
];

/**
 * `as const` keeps each value a literal type, so that the control's choice fits `lineType` without
 * a cast. The value also forms the key of the translated label: 'curve' is looked up as
 * `line_curve`, with the label here as the fallback. A new type therefore needs a text under such
 * a key as well.
 */
const LINE_TYPES = [
  { value: 'straight', label: '直线' },
  { value: 'curve', label: '曲线' },
  { value: 'orthogonal', label: '直角' },
  { value: 'polyline', label: '折线' },
] as const;

/**
 * The texture rows are mounted only in texture mode, while size, corners and border stay editable
 * in both modes. `sectionKey` is also the key under which the collapsed state is stored, so
 * renaming it makes users lose that state.
 */
export function StarMapDotSection() {
  const { starMap, text } = useStarMap();
  // `useNamedValues` is a hook called within the markup, so it has to run on every render. The
  // corner row must not move into the texture condition above it, or the order of hooks would
  // change with the mode. Its largest preset, 9, is half the standard dot size of 18.
  return (
    <CollapsibleSection sectionKey="dot" title={text('section_dot', '选项节点样式')}>
      <CheckRow field="dotUseTextureMode" name="dot_use_texture_mode" label="贴图模式" />
      {starMap.dotUseTextureMode && (
        <>
          <AssetRow field="dotLockedAssetId" name="dot_locked_texture" label="未解锁贴图" />
          <AssetRow field="dotVisitedAssetId" name="dot_visited_texture" label="已探索贴图" />
          <AssetRow field="dotCurrentAssetId" name="dot_current_texture" label="激活贴图" />
          <ScaleModeRow field="dotScaleMode" name="dot_scale_mode" />
        </>
      )}
      <Row name="dot_size" label="节点尺寸">
        <Tiers tiers={DOT_SIZES} />
        <NumberField field="dotWidth" mark={text('width', '宽')} title={text('width', '宽')} min={4} max={200} />
        <NumberField field="dotHeight" mark={text('height', '高')} title={text('height', '高')} min={4} max={200} />
      </Row>
      <PresetRow
        field="dotBorderRadius"
        name="dot_border_radius"
        label="节点圆角"
        presets={useNamedValues({ corner_square: 0, corner_soft: 4, corner_round: 9 })}
        max={60}
      />
      <PresetRow field="dotBorderWidth" name="dot_border_width" label="边框粗细" presets={pixels(1, 2, 3)} max={20} />
      <ColorPairRow
        fields={['dotBorderColor', 'dotActiveBorderColor']}
        state="highlight"
        name="dot_border_colors"
        label="边框颜色"
      />
    </CollapsibleSection>
  );
}

/**
 * Settings are written in two ways here: the line's type is a field of the star map itself and
 * goes through `setItem`, while gaps, edge labels, node positions and regions belong to its
 * `presentation` and go through `setPresentation`. Using the wrong setter would put a value where
 * the reads in this section do not look for it.
 */
export function StarMapLineSection() {
  const { starMap, setItem, setPresentation, text } = useStarMap();
  const { columnGap, rowGap, showEdgeLabels, nodePositions, regions } = starMap.presentation;
  // The positions are a record by node, so its keys are counted. The row with the count and the
  // reset button shows only above zero; the reset empties the record and turns the custom layout
  // off in the same change, and the row then disappears. The regions row works alike with the
  // length of its list.
  const placedCount = Object.keys(nodePositions).length;
  // The three `useNamedValues` calls below are hooks and stand outside the conditional rows, which
  // must stay so. Their numbers are pixels: line widths of 1, 3 and 5 lie within the row's 1 to
  // 20, and the gap presets lie below the limit of 200.
  return (
    <CollapsibleSection sectionKey="line" title={text('section_line', '分支连线样式')}>
      <Row name="line_type" label="连线形式">
        <SegmentedControl
          options={LINE_TYPES.map(({ value, label }) => ({ value, label: text(`line_${value}`, label) }))}
          value={starMap.lineType}
          onChange={(lineType) => setItem({ lineType })}
        />
      </Row>
      <PresetRow
        field="lineWidth"
        name="line_width"
        label="线路粗细"
        presets={useNamedValues({ width_thin: 1, tier_standard: 3, width_bold: 5 })}
        min={1}
        max={20}
      />
      <PropertyRow
        label={text('column_gap', '节点间距·横向')}
        tooltip={text(
          'column_gap_tip',
          '同一行上相邻节点的空隙（卡与卡、卡与圆点、圆点与圆点），排版会取整到 20px 吸附网格',
        )}
      >
        <NumericPresetInput
          presets={useNamedValues({ tier_compact: 24, tier_standard: 44, tier_loose: 80 })}
          max={200}
          unit="px"
          title={text('column_gap', '节点间距·横向')}
          value={columnGap}
          onChange={(gap) => setPresentation({ columnGap: gap })}
        />
      </PropertyRow>
      <PropertyRow
        label={text('row_gap', '节点间距·纵向')}
        tooltip={text('row_gap_tip', '相邻两行之间的空隙，排版会取整到 20px 吸附网格')}
      >
        <NumericPresetInput
          presets={useNamedValues({ tier_compact: 30, tier_standard: 46, tier_loose: 90 })}
          max={200}
          unit="px"
          title={text('row_gap', '节点间距·纵向')}
          value={rowGap}
          onChange={(gap) => setPresentation({ rowGap: gap })}
        />
      </PropertyRow>
      <ColorPairRow fields={['lineColor', 'lineActiveColor']} state="highlight" name="line_colors" label="连线颜色" />
      <PropertyRow label={text('edge_labels', '选项文案')} tooltip={text('edge_labels_tip', '连线上显示分支选项文案')}>
        <Checkbox
          label={text('edge_labels_tip', '连线上显示分支选项文案')}
          checked={showEdgeLabels}
          onChange={(isOn) => setPresentation({ showEdgeLabels: isOn })}
        />
      </PropertyRow>
      {placedCount > 0 && (
        <PropertyRow label={text('placed', '微调节点')} tooltip={text('placed_tip', '已手动拖拽微调的节点数量')}>
          <span className="prop-badge">{text('placed_count', '已微调 {count} 个', { count: placedCount })}</span>
          <StudioButton
            size="compact"
            onClick={() => setPresentation({ customLayoutEnabled: false, nodePositions: {} })}
          >
            {text('placed_reset', '恢复自动')}
          </StudioButton>
        </PropertyRow>
      )}
      {regions.length > 0 && (
        <PropertyRow label={text('regions', '分幕底板')} tooltip={text('regions_tip', '已创建的剧情分幕底板数量')}>
          <span className="prop-badge">
            {text('regions_count', '已配置 {count} 个分幕', { count: regions.length })}
          </span>
          <StudioButton size="compact" onClick={() => setPresentation({ regions: [] })}>
            {text('regions_clear', '清空分幕')}
          </StudioButton>
        </PropertyRow>
      )}
    </CollapsibleSection>
  );
}
