/** Finds the background of a stage that is edited or previewed, and the media that its entities show. */
import {
  type EndingType,
  isStageSystemMediaBindingAllowed,
  type PloqHandle,
  type PloqInteraction,
  type PloqResources,
  type PloqScene,
  type PloqSnapshot,
  readStageVariable,
  resolveAssetUrl,
  resolveSceneVideoUrl,
  type StageEntity,
  stageVariableScope,
  type StageVariableStore,
  type SystemMediaKind,
  type UniversalStageData,
  UniversalStageDataSchema,
} from '#schema';
import { resolveEndingStage, resolvePlaybackEndingTheme } from '../endings/index.ts';
import { handleTime, sceneLength } from '../sceneTimes.ts';

/** Which of a work's stages is being edited. */
export interface StageEditingContext {
  chapterIndex: number;
  /** "interaction", "ending", or a kind without a node. */
  targetType: string;
  targetId: string;
  /** The plugin for which the author restyled the interaction's stage. */
  pluginVariant?: string | null | undefined;
  endingVariant?: EndingType | 'completion' | undefined;
}

type Context = StageEditingContext | null | undefined;
type Snapshot = PloqSnapshot | null | undefined;
type Resources = PloqResources | null | undefined;

/** Stands for any missing stage. It is shared, so it must never be modified. */
export const EMPTY_UNIVERSAL_STAGE: UniversalStageData = UniversalStageDataSchema.parse({});

export function extractNodeStageData(context: Context, snapshot: Snapshot): UniversalStageData {
  const chapter = context && snapshot?.chapters[context.chapterIndex];
  if (!chapter) return EMPTY_UNIVERSAL_STAGE;
  const { targetType, targetId, pluginVariant, endingVariant = 'failure' } = context;
  if (targetType === 'interaction') {
    const interaction = chapter.interactions.find(({ id }) => id === targetId);
    const stage = pluginVariant ? interaction?.pluginStages?.[pluginVariant] : interaction?.stage;
    return stage ?? EMPTY_UNIVERSAL_STAGE;
  }
  const scene = chapter.scenes.find(({ id }) => id === targetId);
  if (!scene) return EMPTY_UNIVERSAL_STAGE;
  const { themes } = snapshot.main;
  const isFailure = endingVariant === 'failure';
  const presentation = resolvePlaybackEndingTheme(scene, themes)[isFailure ? 'failure' : 'completion'];
  const copy = { headline: '', subtext: '', buttons: [] };
  return resolveEndingStage(scene, themes, isFailure ? 'failure' : 'victory', presentation, copy);
}

export interface UpstreamScene {
  sceneId: string;
  label: string;
  handleId: string;
  timestamp: number;
  loopDuration: number;
}

export interface StageMedia {
  mode: 'empty' | 'interaction_video' | 'scene_loop_slice' | 'scene_freeze_frame' | 'scene_image';
  assetId: string;
  bgMediaUrl?: string;
  bgMediaType: 'none' | 'video' | 'image';
  /** Seconds of the source media. */
  timeRange: { start: number; end: number; duration: number };
  startOffset: number;
  /** Seconds; a guess for an interaction's own video, 0 for a still. */
  mediaDuration: number;
  /** The time at which the story left the previous scene. */
  handleTimestamp: number;
  /** The scene that leads into an interaction. */
  upstreamScene?: UpstreamScene | null;
  /** Describes in words where the background comes from. */
  sourceDescription: string;
}

export const EMPTY_STAGE_MEDIA: StageMedia = {
  mode: 'empty',
  assetId: '',
  bgMediaType: 'none',
  timeRange: { start: 0, end: 0, duration: 0 },
  startOffset: 0,
  mediaDuration: 5,
  handleTimestamp: 0,
  sourceDescription: '未连接场景且未配置待机视频',
};

/** Finds an interaction's background: its own waiting video, or else what the previous node leaves on the screen. */
function resolveAdvancedBackground(
  interaction: PloqInteraction | null | undefined,
  snapshot: PloqSnapshot,
  resources: Resources,
  seen = new Set([interaction]),
): StageMedia {
  if (interaction?.videoAssetId) {
    return {
      ...EMPTY_STAGE_MEDIA,
      mode: 'interaction_video',
      assetId: interaction.videoAssetId,
      bgMediaUrl: resolveAssetUrl(resources, 'videos', interaction.videoAssetId),
      bgMediaType: 'video',
      upstreamScene: null,
      sourceDescription: '交互专属待机视频',
    };
  }
  for (const { connections, scenes, interactions } of interaction ? snapshot.chapters : []) {
    const incoming = connections.filter(({ target }) => target === interaction?.id);
    const connection = incoming.find(({ source }) => scenes.some(({ id }) => id === source));
    const scene = scenes.find(({ id }) => id === connection?.source);
    const handle = scene?.handles.find(({ id }) => id === connection?.sourceHandle) ?? scene?.handles[0];
    const media = scene && mediaOfUpstreamScene(scene, handle, resources);
    if (media) return media;
    for (const { source } of incoming) {
      const before = interactions.find(({ id }) => id === source);
      if (!before || seen.has(before)) continue;
      const held = resolveAdvancedBackground(before, snapshot, resources, seen.add(before));
      if (held.mode === 'interaction_video') return { ...held, mode: 'scene_freeze_frame', mediaDuration: 0 };
      if (held.mode !== 'empty') return held;
    }
  }
  return { ...EMPTY_STAGE_MEDIA, upstreamScene: null };
}

function mediaOfUpstreamScene(
  scene: PloqScene,
  handle: PloqHandle | undefined,
  resources: Resources,
): StageMedia | undefined {
  const { id: handleId = '', timestamp = 0, loopDuration = 0 } = handle ?? {};
  const start = handle ? handleTime(scene, handle, sceneLength(scene) ?? Number.MAX_SAFE_INTEGER) : 0;
  const label = sceneName(scene);
  const shared = {
    ...EMPTY_STAGE_MEDIA,
    mediaDuration: 0,
    handleTimestamp: timestamp,
    upstreamScene: { sceneId: scene.id, label, handleId, timestamp, loopDuration },
  };
  if (!scene.videoAssetId) {
    return scene.coverAssetId
      ? {
          ...shared,
          mode: 'scene_freeze_frame',
          ...coverOf(scene, resources),
          sourceDescription: `上游场景「${label}」封面底图`,
        }
      : undefined;
  }
  const isLoop = loopDuration > 0;
  const end = isLoop ? start + loopDuration : start;
  return {
    ...shared,
    mode: isLoop ? 'scene_loop_slice' : 'scene_freeze_frame',
    ...videoOf(scene, resources),
    timeRange: { start, end, duration: end - start },
    startOffset: start,
    mediaDuration: isLoop ? loopDuration : 0,
    sourceDescription: isLoop
      ? `上游场景「${label}」切片循环 (${seconds(timestamp)} ~ ${seconds(end)})`
      : `上游场景「${label}」定格帧 (${seconds(timestamp)})`,
  };
}

export function resolveNodeStageMedia(context: Context, snapshot: Snapshot, resources: Resources): StageMedia {
  const chapter = context && snapshot?.chapters[context.chapterIndex];
  if (!chapter) return EMPTY_STAGE_MEDIA;
  if (context.targetType === 'interaction') {
    const interaction = chapter.interactions.find(({ id }) => id === context.targetId);
    return resolveAdvancedBackground(interaction, snapshot, resources);
  }
  const scene = chapter.scenes.find(({ id }) => id === context.targetId);
  if (scene?.videoAssetId) {
    // An ending is shown over its scene's last frame. If the length is unknown, a huge time leads there too.
    const end = sceneLength(scene) ?? Number.MAX_SAFE_INTEGER;
    return {
      ...EMPTY_STAGE_MEDIA,
      mode: 'scene_freeze_frame',
      ...videoOf(scene, resources),
      timeRange: { start: end, end, duration: 0 },
      startOffset: end,
      mediaDuration: 0,
      sourceDescription: `场景「${sceneName(scene)}」尾帧`,
    };
  }
  if (scene?.coverAssetId) {
    return {
      ...EMPTY_STAGE_MEDIA,
      mode: 'scene_image',
      ...coverOf(scene, resources),
      mediaDuration: 0,
      sourceDescription: `场景「${sceneName(scene)}」封面底图`,
    };
  }
  return EMPTY_STAGE_MEDIA;
}

const sceneName = ({ label, number, id }: PloqScene) => label || number || id;

const seconds = (time: number) => `${time.toFixed(2)}s`;

const videoOf = ({ videoAssetId }: PloqScene, resources: Resources) => ({
  assetId: videoAssetId,
  bgMediaUrl: resolveSceneVideoUrl(resources, videoAssetId),
  bgMediaType: 'video' as const,
});

const coverOf = ({ coverAssetId }: PloqScene, resources: Resources) => ({
  assetId: coverAssetId,
  bgMediaUrl: resolveAssetUrl(resources, 'images', coverAssetId),
  bgMediaType: 'image' as const,
});

/** The address or asset id that a variable holds. Empty if it holds none, or may not be used for this kind of media. */
export function resolveStageMediaVariable(
  name: string | null | undefined,
  variables: StageVariableStore,
  mediaKind?: SystemMediaKind,
): string {
  if (!name || (mediaKind && !isStageSystemMediaBindingAllowed(name, mediaKind))) return '';
  const isScoped = stageVariableScope(name).scope !== undefined;
  const value = readStageVariable(name, { variables, defaultScope: 'global', allowUnscopedFallback: !isScoped });
  return typeof value === 'string' ? value.trim() : '';
}

export function resolveStageEntityMedia(
  { type, video, visual }: Pick<StageEntity, 'type' | 'video' | 'visual'>,
  resources: Resources,
  variables: StageVariableStore,
): { source: string; poster: string } {
  const assetUrl = (kind: 'images' | 'videos', id = '') => resolveAssetUrl(resources, kind, id) || id;
  if (type === 'video') {
    const source =
      video?.sourceType === 'variable'
        ? resolveStageMediaVariable(video.variableName, variables, 'video')
        : assetUrl('videos', video?.assetId);
    return { source, poster: assetUrl('images', video?.posterAssetId) };
  }
  const source =
    visual.backgroundSourceType === 'variable'
      ? resolveStageMediaVariable(visual.backgroundVariableName, variables, 'image')
      : assetUrl('images', visual.backgroundAssetId);
  return { source, poster: '' };
}
