/** What differs between the kinds of sticker apart from their views: their names, and the media that they use. */
import type { StageActionType, StageEntity, StageEntityType, StageSignalReceiver } from '#schema';

export interface StageEntityDescriptor {
  type: StageEntityType;
  name: string;
  extractAssetReferences: (entity: StageEntity) => string[];
}

const AUDIO_ACTIONS = new Set<StageActionType>(['play_audio', 'stream_audio_pulse', 'stream_audio_varispeed']);

/**
 * Drops references that are missing or blank after trimming: `' a '`, `undefined` and `' '` give
 * `['a']`. Duplicates stay.
 */
const named = (...references: (string | undefined)[]): string[] =>
  references.map((reference) => reference?.trim() ?? '').filter(Boolean);

/**
 * A receiver without actions counts as its own single action. Once it has actions, its own
 * `actionType` and `audioAssetId` are ignored. The reverse sound counts only if at least one
 * action plays audio, so a leftover audio ID on another kind of action isn't reported.
 */
function soundsOf(receiver: StageSignalReceiver): string[] {
  const actions = receiver.actions.length > 0 ? receiver.actions : [receiver];
  const playing = actions.filter(({ actionType }) => AUDIO_ACTIONS.has(actionType));
  if (playing.length === 0) return [];
  return named(...playing.map(({ audioAssetId }) => audioAssetId), receiver.reverseAudioAssetId);
}

/**
 * The list can name a medium twice, for example when two receivers play the same sound. Of the
 * descriptors below, only the polygon's removes such duplicates.
 */
const common = ({ visual, receivers }: StageEntity) => [
  ...named(visual.backgroundAssetId),
  ...receivers.flatMap(soundsOf),
];

const animated = (entity: StageEntity) => [...common(entity), ...named(entity.animated?.assetId)];

const DESCRIPTORS: readonly StageEntityDescriptor[] = [
  {
    type: 'video',
    name: '视频贴片',
    extractAssetReferences: (entity) => [
      ...common(entity),
      ...named(entity.video?.assetId, entity.video?.posterAssetId),
    ],
  },
  {
    type: 'progress',
    name: '进度条',
    extractAssetReferences: (entity) => [...common(entity), ...named(entity.progress?.fillAssetId)],
  },
  { type: 'button', name: '按钮贴片', extractAssetReferences: common },
  { type: 'image', name: '图片贴片', extractAssetReferences: common },
  { type: 'lottie', name: 'Lottie 动效', extractAssetReferences: animated },
  { type: 'pag', name: 'PAG 动效', extractAssetReferences: animated },
  { type: 'qte', name: 'QTE 交互', extractAssetReferences: common },
  { type: 'counter', name: '计数器', extractAssetReferences: common },
  { type: 'polygon', name: '异形贴片', extractAssetReferences: (entity) => [...new Set(common(entity))] },
  { type: 'canvas', name: '画布组件', extractAssetReferences: () => [] },
];

/**
 * Takes any string, so callers must handle `undefined` for a type that has no descriptor.
 */
export const getStageEntityDescriptor = (type: string): StageEntityDescriptor | undefined =>
  DESCRIPTORS.find((descriptor) => descriptor.type === type);
