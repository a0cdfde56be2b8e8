/*
 * Supplies the patch that gives a node its music settings and the schema of the card that edits
 * them. Both draw on the same defaults, so a control without a stored value shows what a newly
 * added card would hold. The card's help text and its controls are built from one list.
 */
import { DEFAULT_ZONE_MUSIC } from '#schema';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import type { ComponentSchema, PropertyControlSchema } from '#studio/components/inspector/schema.ts';

/** Adds the music card to a node. The author still has to pick the music. */
export const ZONE_MUSIC_MOUNT_PATCH = { zoneMusic: { ...DEFAULT_ZONE_MUSIC } };

/** The card for music that plays on while the story moves between nodes with the same piece. */
export function createZoneMusicComponentSchema(t: TranslateFn, isScene = true): ComponentSchema {
  const { volume, fadeInSec, fadeOutSec, followPlaybackRate } = DEFAULT_ZONE_MUSIC;
  // The part shared by both fades: 0 to 30 seconds in steps of 0.5. 'as const' keeps the type as
  // the literal 'number', which the control schema needs to tell its kinds apart.
  const fade = { type: 'number', min: 0, max: 30, step: 0.5, unit: t('common.unit_seconds', '秒') } as const;
  // Pairs each control with its explanation, so that a control added here appears in the card and
  // in the help alike.
  const explained: { property: PropertyControlSchema; explanation: string }[] = [
    {
      property: {
        key: 'zoneMusic.volume',
        label: t('inspector.zoneMusic.volume_label', '音量'),
        type: 'slider',
        min: 0,
        max: 100,
        step: 1,
        unit: '%',
        defaultValue: volume,
      },
      explanation: t('inspector.zoneMusic.volume_help', '节点间音量不同时会在 0.5 秒内平滑过渡。'),
    },
    {
      property: {
        ...fade,
        key: 'zoneMusic.fadeInSec',
        label: t('inspector.zoneMusic.fade_in_label', '淡入时长'),
        defaultValue: fadeInSec,
      },
      explanation: t('inspector.zoneMusic.fade_in_help', '仅在首次进入该音乐段落时生效。'),
    },
    {
      property: {
        ...fade,
        key: 'zoneMusic.fadeOutSec',
        label: t('inspector.zoneMusic.fade_out_label', '淡出时长'),
        defaultValue: fadeOutSec,
      },
      explanation: t('inspector.zoneMusic.fade_out_help', '离开该音乐段落时的淡出秒数。'),
    },
  ];
  // Interactions don't get this control. The push has to come before the return below, which reads
  // the list twice.
  if (isScene) {
    explained.push({
      property: {
        key: 'zoneMusic.followPlaybackRate',
        label: t('inspector.zoneMusic.follow_rate_label', '同步倍速'),
        type: 'toggle',
        defaultValue: followPlaybackRate,
      },
      explanation: t('inspector.zoneMusic.follow_rate_help', '开启后音乐随视频倍速同速变化。'),
    });
  }
  // The help opens with the rule for continuous play, then adds one paragraph for each control in
  // the form label, colon, explanation. That makes four explained controls for a scene and three
  // for an interaction. The audio picker stands outside the list and comes first.
  return {
    id: 'builtin.zoneMusic',
    title: t('inspector.zoneMusic.title', '背景音乐 (连贯播放)'),
    help: [
      t('inspector.zoneMusic.audio_help', '配置了相同音乐的节点之间流转时音乐持续播放不打断。'),
      ...explained.map(({ property, explanation }) => `${property.label}：${explanation}`),
    ].join('\n\n'),
    // Clears the whole zoneMusic object, so the chosen piece goes along with the volume and fades.
    onRemove: ({ updateFields }) => updateFields({ zoneMusic: undefined }),
    properties: [
      {
        key: 'zoneMusic.audioAssetId',
        label: t('inspector.zoneMusic.audio_label', '音频资源'),
        type: 'asset',
        assetType: 'audio',
        emptyLabel: t('inspector.zoneMusic.audio_placeholder', '— 未选择音乐（不参与连贯播放）—'),
      },
      ...explained.map(({ property }) => property),
    ],
  };
}
