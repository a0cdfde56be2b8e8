/** The chart's option dots and the lines between its nodes. */
import { Checkbox, NumericPresetInput, SegmentedControl } from '#studio/components/inputs/index.ts';
import { PropertyRow } from '#studio/components/inspector/index.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { CollapsibleSection } from './CollapsibleSection.tsx';
import {
  AssetRow,
  CheckRow,
  ColorPairRow,
  namedValues,
  NumberField,
  pixels,
  PresetRow,
  Row,
  ScaleModeRow,
  Tiers,
} from './rows.tsx';
import { useStarMap } from './starMapFields.ts';

const DOT_SIZES = namedValues({ 紧凑: 12, 标准: 18, 醒目: 24 }).map(({ label, value }) => ({
  label,
  patch: { dotWidth: value, dotHeight: value },
}));

const LINE_TYPES = [
  { value: 'straight', label: '直线' },
  { value: 'curve', label: '曲线' },
  { value: 'orthogonal', label: '直角' },
  { value: 'polyline', label: '折线' },
] as const;

export function StarMapDotSection() {
  const { starMap, text } = useStarMap();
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
        <NumberField field="dotWidth" mark="宽" title="宽" min={4} max={200} />
        <NumberField field="dotHeight" mark="高" title="高" min={4} max={200} />
      </Row>
      <PresetRow
        field="dotBorderRadius"
        name="dot_border_radius"
        label="节点圆角"
        presets={namedValues({ 直角: 0, 微圆: 4, 圆形: 9 })}
        max={60}
        title="自定义圆角 (px)"
      />
      <PresetRow
        field="dotBorderWidth"
        name="dot_border_width"
        label="边框粗细"
        presets={pixels(1, 2, 3)}
        max={20}
        title="自定义边框粗细 (px)"
      />
      <ColorPairRow
        fields={['dotBorderColor', 'dotActiveBorderColor']}
        state="highlight"
        name="dot_border_colors"
        label="边框颜色"
      />
    </CollapsibleSection>
  );
}

export function StarMapLineSection() {
  const { starMap, setItem, setPresentation, text } = useStarMap();
  const { columnGap, rowGap, showEdgeLabels, nodePositions, regions } = starMap.presentation;
  const placedCount = Object.keys(nodePositions).length;
  return (
    <CollapsibleSection sectionKey="line" title={text('section_line', '分支连线样式')}>
      <Row name="line_type" label="连线形式">
        <SegmentedControl
          options={LINE_TYPES}
          value={starMap.lineType}
          onChange={(lineType) => setItem({ lineType })}
        />
      </Row>
      <PresetRow
        field="lineWidth"
        name="line_width"
        label="线路粗细"
        presets={namedValues({ 细线: 1, 标准: 3, 加粗: 5 })}
        min={1}
        max={20}
        title="自定义线路粗细 (px)"
      />
      <PropertyRow
        label="节点间距·横向"
        tooltip="同一行上相邻节点的空隙（卡与卡、卡与圆点、圆点与圆点），排版会取整到 20px 吸附网格"
      >
        <NumericPresetInput
          presets={namedValues({ 紧凑: 24, 标准: 44, 宽松: 80 })}
          max={200}
          unit="px"
          title="自定义列间距 (px)"
          value={columnGap}
          onChange={(gap) => setPresentation({ columnGap: gap })}
        />
      </PropertyRow>
      <PropertyRow label="节点间距·纵向" tooltip="相邻两行之间的空隙，排版会取整到 20px 吸附网格">
        <NumericPresetInput
          presets={namedValues({ 紧凑: 30, 标准: 46, 宽松: 90 })}
          max={200}
          unit="px"
          title="自定义行间距 (px)"
          value={rowGap}
          onChange={(gap) => setPresentation({ rowGap: gap })}
        />
      </PropertyRow>
      <ColorPairRow fields={['lineColor', 'lineActiveColor']} state="highlight" name="line_colors" label="连线颜色" />
      <PropertyRow label="选项文案" tooltip="连线上显示分支选项文案">
        <Checkbox
          label="连线上显示分支选项文案"
          checked={showEdgeLabels}
          onChange={(isOn) => setPresentation({ showEdgeLabels: isOn })}
        />
      </PropertyRow>
      {placedCount > 0 && (
        <PropertyRow label="微调节点" tooltip="已手动拖拽微调的节点数量">
          <span className="prop-badge">已微调 {placedCount} 个</span>
          <StudioButton
            size="compact"
            onClick={() => setPresentation({ customLayoutEnabled: false, nodePositions: {} })}
          >
            恢复自动
          </StudioButton>
        </PropertyRow>
      )}
      {regions.length > 0 && (
        <PropertyRow label="分幕底板" tooltip="已创建的剧情分幕底板数量">
          <span className="prop-badge">已配置 {regions.length} 个分幕</span>
          <StudioButton size="compact" onClick={() => setPresentation({ regions: [] })}>
            清空分幕
          </StudioButton>
        </PropertyRow>
      )}
    </CollapsibleSection>
  );
}
