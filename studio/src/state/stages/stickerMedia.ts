/** Lists the media that a sticker uses, by the kind of sticker. Leaves out border picture and click sound. */
import type { StageActionType, StageEntity, StageEntityType, StageSignalReceiver } from '#schema';

const AUDIO_ACTIONS = new Set<StageActionType>(['play_audio', 'stream_audio_pulse', 'stream_audio_varispeed']);

/**
 * Trims the references and drops those that are missing or blank.
 */
const named = (...references: (string | undefined)[]): string[] =>
  references.map((reference) => reference?.trim() ?? '').filter(Boolean);

function soundsOf(receiver: StageSignalReceiver): string[] {
  // A filled action list replaces the receiver's own action, whose audio is then ignored.
  const actions = receiver.actions.length > 0 ? receiver.actions : [receiver];
  const playing = actions.filter(({ actionType }) => AUDIO_ACTIONS.has(actionType));
  // Without this, the reverse sound would be listed for a receiver that plays nothing.
  if (playing.length === 0) return [];
  return named(...playing.map(({ audioAssetId }) => audioAssetId), receiver.reverseAudioAssetId);
}

const common = ({ visual, receivers }: StageEntity) => [
  ...named(visual.backgroundAssetId),
  ...receivers.flatMap(soundsOf),
];

const animated = (entity: StageEntity) => [...common(entity), ...named(entity.animated?.assetId)];

/**
 * The record must have an entry for each sticker type, so a new type doesn't compile until its
 * media are decided.
 */
const MEDIA: Record<StageEntityType, (entity: StageEntity) => string[]> = {
  button: common,
  image: common,
  video: (entity) => [...common(entity), ...named(entity.video?.assetId, entity.video?.posterAssetId)],
  lottie: animated,
  pag: animated,
  // Here a file used twice is listed once; `common` alone keeps repeats.
  polygon: (entity) => [...new Set(common(entity))],
  qte: common,
  counter: common,
  canvas: () => [],
  progress: (entity) => [...common(entity), ...named(entity.progress?.fillAssetId)],
};

export const extractAssetReferences = (entity: StageEntity): string[] => MEDIA[entity.type](entity);
