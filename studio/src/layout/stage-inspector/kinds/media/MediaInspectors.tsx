/** Pictures and clips come from an asset, or from a variable that holds an address. */
import { type StageEntity, StageVideoConfigSchema } from '#schema';
import {
  changedFields,
  type ComponentSchema,
  type InspectorContext,
  type SelectOptionItem,
} from '#studio/components/inspector/index.ts';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { InspectorSchemaRenderer } from '#studio/layout/inspector/InspectorSchemaRenderer.tsx';
import { editField, type StickerSectionProps } from '../../card/edits.ts';
import { Note, optionsOf, Section } from '../../card/rows.tsx';
import { useCardSurroundings } from '../../card/surroundings.ts';
import { candidateOptions } from '../../card/variableCandidates.ts';
import { FITS, lookOf, NINE_SLICE_FIT, StageCommonContainerVisual } from '../look/containerRows.tsx';
import { NineSliceEditor } from '../look/NineSliceEditor.tsx';
import { stageMediaVariableCandidates } from './mediaCandidates.ts';

const SOURCES = optionsOf({ asset: '素材', variable: '变量 URL' });

const whileSource =
  (key: string, source: 'asset' | 'variable') =>
  ({ getValue }: InspectorContext) =>
    (getValue(key) ?? 'asset') === source;

const stageImageComponents = (variables: SelectOptionItem[], t: TranslateFn): ComponentSchema[] => [
  {
    id: 'stage-image-media',
    type: 'flat',
    properties: [
      { key: 'backgroundSourceType', label: '图片来源', type: 'select', options: SOURCES, defaultValue: 'asset' },
      {
        key: 'backgroundAssetId',
        label: t('stage.inspector.image_asset', '图片资产'),
        type: 'asset',
        assetType: 'image',
        visibleIf: whileSource('backgroundSourceType', 'asset'),
      },
      {
        key: 'backgroundVariableName',
        label: '图片变量',
        type: 'select',
        options: [{ value: '', label: '选择图片 URL 变量' }, ...variables],
        defaultValue: '',
        visibleIf: whileSource('backgroundSourceType', 'variable'),
      },
      {
        key: 'imageFit',
        label: t('stage.inspector.image_fit', '填充模式'),
        type: 'select',
        options: [...FITS, NINE_SLICE_FIT],
      },
      {
        key: 'backgroundColor',
        label: t('stage.inspector.bg_color', '底板衬色'),
        type: 'color',
        defaultValue: 'transparent',
      },
    ],
  },
];

const stageVideoComponents = (variables: SelectOptionItem[], t: TranslateFn): ComponentSchema[] => [
  {
    id: 'stage-video-media',
    type: 'flat',
    properties: [
      { key: 'sourceType', label: '视频来源', type: 'select', options: SOURCES },
      {
        key: 'assetId',
        label: '视频素材',
        type: 'asset',
        assetType: 'video',
        visibleIf: whileSource('sourceType', 'asset'),
      },
      {
        key: 'variableName',
        label: '视频变量',
        type: 'select',
        options: [{ value: '', label: '选择视频 URL 变量' }, ...variables],
        visibleIf: whileSource('sourceType', 'variable'),
      },
      { key: 'posterAssetId', label: '视频封面', type: 'asset', assetType: 'image' },
      {
        key: 'fit',
        label: t('stage.inspector.image_fit', '填充模式'),
        type: 'select',
        options: optionsOf({ cover: '裁剪填满', contain: '完整显示', fill: '拉伸填满' }),
      },
      { key: 'loop', label: '循环播放', type: 'toggle' },
      { key: 'autoplay', label: '自动播放', type: 'toggle' },
    ],
  },
];

function useMediaVariables(kind: 'image' | 'video', sourceType: string | undefined, boundName: string | undefined) {
  const { candidates, resources } = useCardSurroundings();
  const variables = candidateOptions(stageMediaVariableCandidates(candidates, resources, kind));
  const isUnfit =
    sourceType === 'variable' && Boolean(boundName) && !variables.some(({ value }) => value === boundName);
  return { resources, variables, isUnfit };
}

export function StageImageInspector({ entity: { id, visual }, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const { resources, variables, isUnfit } = useMediaVariables(
    'image',
    visual.backgroundSourceType,
    visual.backgroundVariableName,
  );
  return (
    <Section title={t('stage.inspector.group_image_visual', '图片材质与外观')}>
      <InspectorSchemaRenderer
        components={stageImageComponents(variables, t)}
        nodeId={id}
        data={visual}
        resources={resources}
        onUpdateNode={(edited) => update({ visual: changedFields(visual, edited) })}
      />
      {isUnfit && <Note tone="warning">当前绑定不是可用的图片来源，请重新选择；视频请使用视频贴片。</Note>}
      {visual.imageFit === 'nine_slice' && <NineSliceEditor visual={visual} update={update} />}
      <StageCommonContainerVisual {...lookOf(visual, update)} />
    </Section>
  );
}

const videoOf = ({ video }: StageEntity) => video ?? StageVideoConfigSchema.parse({});

export function StageVideoInspector({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const video = videoOf(entity);
  const edit = editField(update, 'video', videoOf);
  const { resources, variables, isUnfit } = useMediaVariables('video', video.sourceType, video.variableName);
  return (
    <Section title="视频媒体" help="独立播放的普通舞台实体，不驱动剧情时钟。">
      <InspectorSchemaRenderer
        components={stageVideoComponents(variables, t)}
        nodeId={entity.id}
        data={video}
        resources={resources}
        onUpdateNode={(edited) => edit({ ...changedFields(video, edited), muted: true })}
      />
      <Note>视频贴片始终静音，不参与剧情音频。</Note>
      {isUnfit && <Note tone="warning">当前绑定不是可用的视频来源，请重新选择。</Note>}
      <StageCommonContainerVisual {...lookOf(entity.visual, update)} />
    </Section>
  );
}
