/*
 * Describes a scene's basic and advanced fields as schemas and lets InspectorSchemaRenderer draw
 * them. A property's key names the scene field that it shows, while functions of the inspector
 * context decide whether it is visible, locked or explained. The schemas are built anew on each
 * render with the current translate function, so their labels follow the language. Only the length
 * has a control of its own, SceneDurationField, because it depends on the video too.
 */
import type { PloqResources, PloqSnapshot } from '#schema';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { InspectorSchemaRenderer } from '../InspectorSchemaRenderer.tsx';
import type { ComponentSchema, InspectorContext } from '#studio/components/inspector/schema.ts';
import { SceneDurationField } from './SceneDurationField.tsx';

/**
 * Makes a visibleIf condition. A missing or empty asset id counts as not linked, so volume and
 * fill mode stay hidden until an asset is chosen.
 */
const isLinked = (key: string) => (context: InspectorContext) => Boolean(context.getValue(key));

/**
 * Whether the scene is the entry and also the chapter's first scene. Such an entry can't be switched off, since the
 * first scene is the default entry.
 */
const isFallbackEntry = ({ nodeId, snapshot, getValue }: InspectorContext) =>
  getValue('isEntry') === true && Boolean(snapshot?.chapters.some(({ scenes }) => scenes[0]?.id === nodeId));

/**
 * For totalDuration, the min, step, unit and default are read by SceneDurationField. The min of
 * 0.01 keeps a committed length above zero, and 15 stands in when the scene has no length stored.
 */
const createBasicSection = (t: TranslateFn): ComponentSchema => ({
  id: 'builtin.scene.basic_fields',
  title: t('inspector.scene.component_title', '基本信息'),
  help: [
    t(
      'inspector.component_help.scene_basic',
      '填写剧情梗概并关联视频；有视频时场景时长取自视频，无视频的封面场景可自行设置停留时长；选择封面后可调整填充模式。',
    ),
    t(
      'inspector.component_help.scene_role',
      '起点：标记章节入口；有后续连线时继续推进，无后续连线时可设置为好结局或坏结局。',
    ),
  ].join('\n\n'),
  properties: [
    {
      key: 'videoAssetId',
      label: t('inspector.scene.video_label', '关联视频'),
      type: 'asset',
      assetType: 'video',
      hintAnchor: 'inspector-scene-video',
    },
    {
      key: 'videoVolume',
      label: t('inspector.scene.video_volume_label', '视频音量'),
      type: 'slider',
      min: 0,
      max: 100,
      step: 1,
      unit: '%',
      defaultValue: 100,
      visibleIf: isLinked('videoAssetId'),
      hintAnchor: 'inspector-scene-video-volume',
    },
    {
      key: 'totalDuration',
      label: t('inspector.scene.duration_label', '场景时长'),
      type: 'custom',
      render: SceneDurationField,
      min: 0.01,
      step: 0.5,
      unit: t('common.unit_seconds', '秒'),
      defaultValue: 15,
    },
    {
      key: 'summary',
      label: t('inspector.scene.summary_label', '剧情梗概'),
      type: 'textarea',
      placeholder: t('inspector.scene.summary_placeholder', '请输入本场景节点的剧情梗概...'),
    },
    {
      key: 'coverAssetId',
      label: t('inspector.scene.cover_image', '场景封面'),
      type: 'asset',
      assetType: 'image',
      emptyLabel: t('inspector.scene.no_cover', '— 未关联封面 —'),
    },
    {
      key: 'coverScaleMode',
      label: t('inspector.scene.cover_scale_mode', '填充模式'),
      type: 'select',
      options: [
        { value: 'cover', label: t('inspector.scene.scale_cover', '等比裁剪填满 (Cover)') },
        { value: 'contain', label: t('inspector.scene.scale_contain', '等比完整缩放 (Contain)') },
      ],
      defaultValue: 'cover',
      visibleIf: isLinked('coverAssetId'),
    },
    {
      key: 'isEntry',
      label: t('inspector.scene.is_entry_label', '是否为起点'),
      type: 'toggle',
      disabled: isFallbackEntry,
      // Shown only while the switch is locked: the author can't switch this entry off, but
      // switching another scene on moves the entry there.
      help: (_value, context) =>
        isFallbackEntry(context) ? t('inspector.scene.is_entry_kept', '在另一场景开启即可更换') : undefined,
    },
  ],
});

/**
 * A component of its own, so that it can start folded while the basic fields stay open.
 */
const createAdvancedSection = (t: TranslateFn): ComponentSchema => ({
  id: 'builtin.scene.advanced_fields',
  title: t('inspector.scene.advanced_title', '高级'),
  defaultCollapsed: true,
  properties: [
    { key: 'borderOverrideColor', label: t('inspector.scene.border_color_label', '路径图边框色'), type: 'color' },
  ],
});

export interface SceneBasicFieldsProps {
  data: Record<string, unknown> & { id?: string };
  resources?: PloqResources | undefined;
  snapshot?: PloqSnapshot | undefined;
  /**
   * Takes plain fields only, not a function of the latest node, so lists that others may change
   * meanwhile shouldn't be written through it.
   */
  onUpdateNode: (fields: Record<string, unknown>) => void;
}

/**
 * Everything but the data is passed on untouched. The node id matters beyond labelling:
 * isFallbackEntry compares it with each chapter's first scene, so the 'scene' used for a record
 * without an id normally matches none and leaves the entry switch unlocked.
 */
export function SceneBasicFields({ data, ...surroundings }: SceneBasicFieldsProps) {
  const { t } = useLanguage();
  return (
    <InspectorSchemaRenderer
      {...surroundings}
      components={[createBasicSection(t), createAdvancedSection(t)]}
      data={data}
      nodeId={data.id ?? 'scene'}
      nodeKind="scene"
    />
  );
}
