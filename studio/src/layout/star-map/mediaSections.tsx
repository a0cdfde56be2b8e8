/**
 * The settings of the chart's shadows and progress colour, of its background, and of the notice while the viewer goes
 * back in the story.
 */
import { useState } from 'react';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { CollapsibleSection } from './CollapsibleSection.tsx';
import {
  AssetRow,
  Color,
  ColorPairRow,
  findTier,
  NumberField,
  Row,
  ScaleModeRow,
  SelectRow,
  type Tier,
  Tiers,
  VolumeRow,
} from './rows.tsx';
import { useStarMap } from './starMapFields.ts';

/**
 * Builds the shadow fields of a tier from three numbers. The shadow counts as enabled only if it
 * has a blur: `shadow(8, 0, 2)` is enabled with a blur of 8 and a vertical offset of 2, while
 * `shadow(0, 0, 0)` is disabled. The horizontal offset is written as 0 instead of being left out,
 * so that choosing a tier also clears an offset set by hand.
 */
const shadow = (nodeShadowBlur: number, nodeShadowSpread: number, nodeShadowOffsetY: number) => ({
  nodeShadowEnabled: nodeShadowBlur > 0,
  nodeShadowBlur,
  nodeShadowSpread,
  nodeShadowOffsetX: 0,
  nodeShadowOffsetY,
});

/**
 * `signs` names just some of the fields in a patch, and their values differ between the tiers that
 * share them: soft has blur 8 and offset 2, deep has 16 and 4. The glow is the one tier that also
 * sets a colour. The other patches leave `nodeShadowColor` out, so going from the glow to one of
 * them does not bring an earlier colour back.
 */
const SHADOWS: readonly Tier[] = [
  { name: 'shadow_none', label: '无阴影', patch: shadow(0, 0, 0), signs: ['nodeShadowEnabled'] },
  { name: 'shadow_soft', label: '柔和', patch: shadow(8, 0, 2), signs: ['nodeShadowBlur', 'nodeShadowOffsetY'] },
  { name: 'shadow_deep', label: '立体', patch: shadow(16, 0, 4), signs: ['nodeShadowBlur', 'nodeShadowOffsetY'] },
  {
    name: 'shadow_glow',
    label: '赛博发光',
    patch: { ...shadow(20, 2, 0), nodeShadowColor: 'rgba(255, 255, 255, 0.45)' },
    signs: ['nodeShadowBlur', 'nodeShadowSpread'],
  },
];

/**
 * The colours and the fine tuning are mounted only while the shadow is enabled; the progress
 * colour does not depend on it. Whether the shadow is custom is worked out on each render by
 * looking for a matching tier, so nothing has to be updated when a single number changes.
 */
export function StarMapShadowSection() {
  const { starMap, text } = useStarMap();
  return (
    <CollapsibleSection sectionKey="advanced" title={text('section_advanced', '阴影质感与进度')}>
      <Row name="shadow_enabled" label="节点阴影">
        <Tiers tiers={SHADOWS} />
      </Row>
      {starMap.nodeShadowEnabled && (
        <>
          <ColorPairRow
            fields={['nodeShadowColor', 'nodeActiveShadowColor']}
            state="active"
            name="shadow_colors"
            label="阴影颜色"
          />
          <ShadowFineTuning isCustom={!findTier(SHADOWS, starMap)} />
        </>
      )}
      <Row name="progress_color" label="当前进度颜色">
        <Color field="progressColor" note={text('note_progress', '占比突出')} />
      </Row>
    </CollapsibleSection>
  );
}

/**
 * `isCustom` changes the caption and nothing else. The open state is local, so switching the
 * shadow off unmounts this part and it comes back closed. Spread and offsets may be negative, but
 * the blur starts at 0, since a CSS blur radius cannot be less.
 */
function ShadowFineTuning({ isCustom }: { isCustom: boolean }) {
  const { text } = useStarMap();
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <PropertyRow>
        <span className="prop-caption">
          {isCustom ? text('shadow_custom', '自定义阴影参数') : text('shadow_details', '高级物理阴影参数')}
        </span>
        <StudioButton size="compact" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen ? text('shadow_close', '收起微调') : text('shadow_open', '展开微调')}
        </StudioButton>
      </PropertyRow>
      {isOpen && (
        <>
          <PropertyRow label={text('blur', '模糊半径 (Blur)')}>
            <NumberField field="nodeShadowBlur" title={text('blur', '模糊半径 (Blur)')} min={0} max={100} />
            <span className="unity-unit">px</span>
          </PropertyRow>
          <PropertyRow label={text('spread', '扩展扩散 (Spread)')}>
            <NumberField field="nodeShadowSpread" title={text('spread', '扩展扩散 (Spread)')} min={-50} max={50} />
            <span className="unity-unit">px</span>
          </PropertyRow>
          <PropertyRow label={text('offsets', '偏移 (X / Y 轴)')}>
            <NumberField field="nodeShadowOffsetX" title={text('offset_x', '水平偏移 X (px)')} min={-100} max={100} />
            <NumberField field="nodeShadowOffsetY" title={text('offset_y', '垂直偏移 Y (px)')} min={-100} max={100} />
          </PropertyRow>
        </>
      )}
    </>
  );
}

/**
 * The background type decides which rows are shown. 'none' gives a colour, and anything else a
 * scale mode plus the picker for its own kind of file. A volume row waits until its file is
 * chosen, because there is nothing to hear before that. Music is independent of the type, so it
 * can accompany a plain colour as well.
 */
export function StarMapMediaSection() {
  const { starMap, text } = useStarMap();
  const { bgType } = starMap;
  // Built on each render, not as a constant of the module, because the labels come from `text`,
  // which a hook provides. The values must match the comparisons with `bgType` below.
  const kinds = [
    { value: 'none', label: text('bg_none', '纯色背景 (Solid)') },
    { value: 'image', label: text('bg_image', '海报图 (Image)') },
    { value: 'video', label: text('bg_video', '动态视频 (Video)') },
  ];
  return (
    <CollapsibleSection sectionKey="media" title={text('section_media', '多媒体背景氛围')}>
      <SelectRow field="bgType" name="bg_type" label="背景类型" options={kinds} />
      {bgType === 'none' ? (
        <Row name="bg_color_select" label="纯色色值 (Color)">
          <Color field="bgColor" />
        </Row>
      ) : (
        <ScaleModeRow field="bgScaleMode" name="bg_scale_mode" />
      )}
      {bgType === 'image' && <AssetRow field="bgImageAssetId" name="bg_image_select" label="海报图像" />}
      {bgType === 'video' && <AssetRow field="bgVideoAssetId" kind="videos" name="bg_video_select" label="动态视频" />}
      {bgType === 'video' && starMap.bgVideoAssetId && (
        <VolumeRow field="bgVideoVolume" name="bg_video_volume" label="视频音量" />
      )}
      <AssetRow field="bgMusicAssetId" kind="audios" name="bg_music_select" label="背景音频" />
      {starMap.bgMusicAssetId && <VolumeRow field="bgMusicVolume" name="bg_music_volume" label="音乐音量" />}
    </CollapsibleSection>
  );
}

export function StarMapSeekSection() {
  const { starMap, setItem, text } = useStarMap();
  // One text serves as both the row's tooltip and the checkbox's label, so the box has a full
  // description while the row shows the short one.
  const tip = text('seek_loading_tip', '玩家回溯到未预加载的中后段场景时，是否显示「正在回溯」过渡层');
  return (
    <CollapsibleSection sectionKey="seek" title={text('section_seek', '回溯适配')}>
      <PropertyRow label={text('seek_loading_short', '回溯过渡')} tooltip={tip}>
        <Checkbox
          label={tip}
          checked={starMap.seekLoadingEnabled}
          onChange={(seekLoadingEnabled) => setItem({ seekLoadingEnabled })}
        />
      </PropertyRow>
    </CollapsibleSection>
  );
}
