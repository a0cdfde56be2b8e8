/** The settings of picture and video stickers. The source is an asset, or a variable that holds an address. */
import { resolveAssetUrl, type StageEntity, StageVideoConfigSchema, type StageVisualConfig } from '#schema';
import { changedFields } from '#studio/components/inspector/paths.ts';
import type { ComponentSchema, InspectorContext, SelectOptionItem } from '#studio/components/inspector/schema.ts';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { InspectorSchemaRenderer } from '#studio/layout/inspector/InspectorSchemaRenderer.tsx';
import { editField, type StickerSectionProps } from '../../card/edits.ts';
import { Note, optionsOf, Section } from '../../card/rows.tsx';
import { useCardSurroundings } from '../../card/surroundings.ts';
import { candidateOptions } from '../../card/variableCandidates.ts';
import { fits, lookOf, nineSliceFit, StageCommonContainerVisual } from '../look/containerRows.tsx';
import { NineSliceEditor } from '../look/NineSliceEditor.tsx';
import { stageMediaVariableCandidates } from './mediaCandidates.ts';
import { sizeForPicture } from './pictureShape.ts';

/**
 * The same two values serve the picture's `backgroundSourceType` and the video's `sourceType`.
 */
const sources = (t: TranslateFn) =>
  optionsOf({ asset: t('stage.kinds.asset', '素材'), variable: t('stage.kinds.url_variable', '变量 URL') });

/**
 * Builds a visibility test for a row. A missing source counts as "asset", so a sticker that has
 * none set shows the asset row and hides the variable row.
 */
const whileSource =
  (key: string, source: 'asset' | 'variable') =>
  ({ getValue }: InspectorContext) =>
    (getValue(key) ?? 'asset') === source;

/**
 * Describes the picture rows for the schema renderer. The keys name fields of the sticker's
 * `visual`, which is passed as the renderer's data, so renaming one here would detach its row from
 * the look. The empty option lets the author unbind the variable.
 */
const stageImageComponents = (variables: SelectOptionItem[], t: TranslateFn): ComponentSchema[] => [
  {
    id: 'stage-image-media',
    type: 'flat',
    properties: [
      {
        key: 'backgroundSourceType',
        label: t('stage.kinds.image_source', '图片来源'),
        type: 'select',
        options: sources(t),
        defaultValue: 'asset',
      },
      {
        key: 'backgroundAssetId',
        label: t('stage.inspector.image_asset', '图片资产'),
        type: 'asset',
        assetType: 'image',
        visibleIf: whileSource('backgroundSourceType', 'asset'),
      },
      {
        key: 'backgroundVariableName',
        label: t('stage.kinds.image_variable', '图片变量'),
        type: 'select',
        options: [{ value: '', label: t('stage.kinds.choose_variable_images', '选择图片 URL 变量') }, ...variables],
        defaultValue: '',
        visibleIf: whileSource('backgroundSourceType', 'variable'),
      },
      {
        key: 'imageFit',
        label: t('stage.inspector.image_fit', '填充模式'),
        type: 'select',
        options: [...fits(t), nineSliceFit(t)],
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

/**
 * These keys name fields of the `video` config, not of `visual`. Sound has no row, because the
 * inspector sets `muted` itself with each edit made through these rows.
 */
const stageVideoComponents = (variables: SelectOptionItem[], t: TranslateFn): ComponentSchema[] => [
  {
    id: 'stage-video-media',
    type: 'flat',
    properties: [
      { key: 'sourceType', label: t('stage.kinds.video_source', '视频来源'), type: 'select', options: sources(t) },
      {
        key: 'assetId',
        label: t('stage.kinds.video_asset', '视频素材'),
        type: 'asset',
        assetType: 'video',
        visibleIf: whileSource('sourceType', 'asset'),
      },
      {
        key: 'variableName',
        label: t('stage.kinds.video_variable', '视频变量'),
        type: 'select',
        options: [{ value: '', label: t('stage.kinds.choose_variable_videos', '选择视频 URL 变量') }, ...variables],
        visibleIf: whileSource('sourceType', 'variable'),
      },
      { key: 'posterAssetId', label: t('stage.kinds.poster', '视频封面'), type: 'asset', assetType: 'image' },
      {
        key: 'fit',
        label: t('stage.inspector.image_fit', '填充模式'),
        type: 'select',
        options: optionsOf({
          cover: t('stage.kinds.fill_crop_2', '裁剪填满'),
          contain: t('stage.kinds.show_whole', '完整显示'),
          fill: t('stage.kinds.stretch_2', '拉伸填满'),
        }),
      },
      { key: 'loop', label: t('stage.kinds.loop_3', '循环播放'), type: 'toggle' },
      { key: 'autoplay', label: t('stage.kinds.autoplay', '自动播放'), type: 'toggle' },
    ],
  },
];

/**
 * Gives both inspectors the variables that suit their kind of media, and tells whether the present
 * binding is among them.
 */
function useMediaVariables(kind: 'image' | 'video', sourceType: string | undefined, boundName: string | undefined) {
  const { candidates, resources } = useCardSurroundings();
  const variables = candidateOptions(stageMediaVariableCandidates(candidates, resources, kind));
  // Flags a named variable that is not on the list, and nothing is unbound. For a picture, a
  // writable variable whose initial value is "intro.mp4" is taken for a video, so it is not
  // offered, and a binding to it raises the warning. With the source set to "asset", a leftover
  // name is ignored.
  const isUnfit =
    sourceType === 'variable' && Boolean(boundName) && !variables.some(({ value }) => value === boundName);
  return { resources, variables, isUnfit };
}

/**
 * Media fields go through `edit`, which may add a size or a background type to the change. The
 * shared container rows need neither and write through `lookOf`.
 */
export function StageImageInspector({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const { id, visual } = entity;
  const { resources, variables, isUnfit } = useMediaVariables(
    'image',
    visual.backgroundSourceType,
    visual.backgroundVariableName,
  );
  // May wait for a picture to load, and the sticker can change meanwhile. The update is therefore
  // a function that takes `transform` and `backgroundType` from the latest sticker, not from this
  // render.
  const edit = async (change: Partial<StageVisualConfig>) => {
    // Set only when a sticker without a picture receives one. Swapping one picture for another
    // keeps the size the sticker has.
    const first = visual.backgroundAssetId ? undefined : change.backgroundAssetId;
    // With no first picture the `await` is never reached, so ordinary edits are applied without
    // delay. The size is also undefined when the sticker no longer has its default size or the
    // picture fails to load.
    const size = first && (await sizeForPicture(entity, resolveAssetUrl(resources, 'images', first)));
    // Width and height replace those in `transform`, and its other fields are carried over. A
    // change of `backgroundColor` to #ffffff on type "none" also sets the type to "color", while a
    // sticker of type "image" keeps its type. An emptied colour switches nothing on.
    update(({ transform, visual: { backgroundType } }) => ({
      // A new sticker has no background, so the first colour switches it on.
      visual: { ...change, ...(change.backgroundColor && backgroundType === 'none' && { backgroundType: 'color' }) },
      ...(size && { transform: { ...transform, ...size } }),
    }));
  };
  // The renderer hands back edited data, from which `changedFields` picks the differences, so
  // untouched fields are not written again. `void` marks the promise as deliberately not awaited.
  return (
    <Section title={t('stage.inspector.group_image_visual', '图片材质与外观')}>
      <InspectorSchemaRenderer
        components={stageImageComponents(variables, t)}
        nodeId={id}
        data={visual}
        resources={resources}
        onUpdateNode={(edited) => void edit(changedFields(visual, edited))}
      />
      {isUnfit && (
        <Note tone="warning">
          {t('stage.kinds.image_unfit', '当前绑定不是可用的图片来源，请重新选择；视频请使用视频贴片。')}
        </Note>
      )}
      {visual.imageFit === 'nine_slice' && <NineSliceEditor visual={visual} update={update} />}
      <StageCommonContainerVisual {...lookOf(visual, update)} />
    </Section>
  );
}

/**
 * A sticker without a video config gets the schema's defaults, so the rows have values to show
 * before the first edit.
 */
const videoOf = ({ video }: StageEntity) => video ?? StageVideoConfigSchema.parse({});

export function StageVideoInspector({ entity, update }: StickerSectionProps) {
  const { t } = useLanguage();
  const video = videoOf(entity);
  // Takes the same `videoOf` as the display, so reading and editing share one fallback for a
  // missing config.
  const edit = editField(update, 'video', videoOf);
  const { resources, variables, isUnfit } = useMediaVariables('video', video.sourceType, video.variableName);
  // `muted: true` goes last in the change, so it overrides whatever the edit carries, and a config
  // with sound is silenced by the next edit in these rows.
  return (
    <Section
      title={t('stage.kinds.video', '视频媒体')}
      help={t('stage.kinds.plays_itself_storys', '独立播放的普通舞台实体，不驱动剧情时钟。')}
    >
      <InspectorSchemaRenderer
        components={stageVideoComponents(variables, t)}
        nodeId={entity.id}
        data={video}
        resources={resources}
        onUpdateNode={(edited) => edit({ ...changedFields(video, edited), muted: true })}
      />
      <Note>{t('stage.kinds.video_stickers_always', '视频贴片始终静音，不参与剧情音频。')}</Note>
      {isUnfit && (
        <Note tone="warning">{t('stage.kinds.no_video_can', '当前绑定不是可用的视频来源，请重新选择。')}</Note>
      )}
      <StageCommonContainerVisual {...lookOf(entity.visual, update)} />
    </Section>
  );
}
