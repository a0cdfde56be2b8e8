/** The cards with the settings that every interaction has, and the card for its own music. */
import type { TranslateFn } from '#studio/i18n/language.tsx';
import type { ComponentSchema, InspectorContext, PropertyControlSchema } from '#studio/components/inspector/schema.ts';

/**
 * The blank line between the texts sets them apart as paragraphs within a single help string.
 */
const paragraphs = (...texts: string[]) => texts.join('\n\n');

/**
 * Shared by the volume sliders of the video and the music, which spread it first and then add
 * their key and label. The type annotation keeps "slider" from widening to string, which the
 * schema's control type would not accept.
 */
const percent: Pick<PropertyControlSchema, 'type' | 'min' | 'max' | 'step' | 'unit' | 'defaultValue'> = {
  type: 'slider',
  min: 0,
  max: 100,
  step: 1,
  unit: '%',
  defaultValue: 100,
};

/**
 * Decides for both the volume and the timing of the jump whether they are shown. A missing id and
 * an empty one count alike as no video.
 */
const hasVideo = ({ getValue }: InspectorContext) => Boolean(getValue('videoAssetId'));

/**
 * The texts are translated while the schemas are built and then stay plain strings, so the
 * function must be called again with the new t when the language changes. Each property's key
 * names the field of the interaction that its control edits.
 */
export function createBuiltInInteractionComponents(t: TranslateFn): ComponentSchema[] {
  const promptLabel = t('inspector.interaction.prompt_label', '交互提示');
  const videoLabel = t('inspector.interaction.video_label', '关联视频');
  // Used on the select and again at the start of the card's help, so the help names the control by
  // the same words in each language.
  const timingLabel = t('inspector.interaction.transition_timing_label', '跳转时机');
  return [
    {
      id: 'builtin.interaction.basic',
      title: t('inspector.interaction.section_basic', '基础'),
      help: paragraphs(
        t('inspector.component_help.interaction_basic', '交互提示是玩家看到的引导文字；超时时间决定何时自动推进。'),
        `${t('inspector.interaction.timeout_mode_unlimited', '不限时')}：${t('inspector.interaction.timeout_help_unlimited', '玩家可无限停留，等待主动点击选项')}`,
        `${t('inspector.interaction.timeout_mode_auto', '自动分流')}：${t('inspector.interaction.timeout_help_auto', '不显示选项界面，进入瞬间依据条件与变量自动分流')}`,
        `${t('inspector.interaction.timeout_mode_countdown', '倒计时')}：${t('inspector.interaction.timeout_help_countdown', '显示倒计时条，时间归零后自动执行跳转')}`,
      ),
      properties: [
        { key: 'choicePrompt', label: promptLabel, placeholder: promptLabel, type: 'textarea' },
        {
          key: 'timeoutSeconds',
          label: t('inspector.interaction.timeout_seconds', '超时时间'),
          type: 'timeout',
          defaultValue: -1,
        },
      ],
    },
    {
      id: 'builtin.interaction.presentation',
      title: t('inspector.interaction.section_presentation', '表现'),
      help: paragraphs(
        t(
          'inspector.component_help.interaction_presentation',
          '关联视频用于交互期间的画面，视频音量可单独调整；未关联视频时音量与跳转时机自动隐藏。',
        ),
        `${timingLabel}：${t('inspector.interaction.transition_timing_help', '播放完成后跳转：选择后仅隐藏选项按钮，待关联视频自然播放结束再提交跳转')}`,
      ),
      properties: [
        { key: 'videoAssetId', label: videoLabel, type: 'asset', assetType: 'video' },
        {
          ...percent,
          key: 'videoVolume',
          label: t('inspector.interaction.video_volume_label', '视频音量'),
          visibleIf: hasVideo,
        },
        {
          key: 'transitionTiming',
          label: timingLabel,
          type: 'select',
          options: [
            { value: 'immediate', label: t('inspector.interaction.transition_timing_immediate', '直接跳转') },
            {
              value: 'after_video_ends',
              label: t('inspector.interaction.transition_timing_after_video_ends', '播放完成后跳转'),
            },
          ],
          defaultValue: 'immediate',
          visibleIf: hasVideo,
        },
      ],
    },
  ];
}

/**
 * The dotted keys lead into the node's bgm object: "bgm.volume" is the volume within bgm. The
 * defaults, volume 100 and loop true, agree with those of SILENCE in mutations.ts, so a card just
 * added without theme music shows what is stored. Removing is left to onRemove, because it changes
 * inheritThemeBgm along with bgm.
 */
export function createBgmComponentSchema(t: TranslateFn, onRemove: () => void): ComponentSchema {
  return {
    id: 'builtin.interaction.bgm',
    title: t('inspector.interaction.bgm_component_title', '独立背景音乐 (仅限本节点)'),
    help: t(
      'inspector.component_help.bgm',
      '为当前交互单独设置背景音乐、循环和音量；此音乐与区域背景音乐是两条独立音轨，可同时播放。',
    ),
    onRemove,
    properties: [
      {
        key: 'bgm.audioAssetId',
        label: t('inspector.interaction.bgm_resource_label', '音乐资源'),
        type: 'asset',
        assetType: 'audio',
        placeholder: t('inspector.interaction.bgm_search_placeholder', '搜索音频资源...'),
        // Computed from the current value: the note that no music is in use disappears once a
        // track is chosen.
        help: (value) => (value ? undefined : t('inspector.interaction.bgm_empty_label', '— 不启用 BGM —')),
      },
      {
        ...percent,
        key: 'bgm.volume',
        label: t('inspector.interaction.bgm_volume_label', '音乐音量'),
        // Without a track there is nothing to adjust, so the slider is hidden; the loop switch has
        // no such condition and stays visible.
        visibleIf: ({ getValue }) => Boolean(getValue('bgm.audioAssetId')),
      },
      {
        key: 'bgm.loop',
        label: t('inspector.interaction.bgm_loop_label', '循环播放'),
        type: 'toggle',
        defaultValue: true,
      },
    ],
  };
}
