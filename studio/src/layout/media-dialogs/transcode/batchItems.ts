import type { TranscodeBatchItem, TranscodeBatchRequest } from '#studio/platform/desktopBridge.ts';
import { type MediaKind, mediaKindOf } from '#studio/platform/mediaKinds.ts';
import { type BuildTranscodeSelection, resolveBuildTranscodeOptions } from '#studio/state/export/recipes.ts';

/** What the author can set for a batch. */
export type BatchChoice = BuildTranscodeSelection & Required<Pick<TranscodeBatchRequest, 'outputMode' | 'targetDir'>>;

/** Whatever is neither film nor sound is tried as a picture, and fails alone if it is none. */
export function batchKindOf(path: string): MediaKind {
  const kind = mediaKindOf(path);
  return kind === 'other' ? 'image' : kind;
}

/** Pictures and sounds are converted alike under every preset, as the engine does by default. */
export function toBatchItems(paths: readonly string[], choice: BatchChoice): TranscodeBatchItem[] {
  const options = resolveBuildTranscodeOptions(choice);
  const videoOptions = {
    preset: options.preset,
    resolution: options.videoResolution,
    videoBitrate: options.videoBitrate,
    cq: options.videoCq,
    maxFps: options.videoMaxFps,
    level: options.videoLevel,
  };
  return paths.map((sourcePath) => {
    const mediaKind = batchKindOf(sourcePath);
    return { sourcePath, mediaKind, ...(mediaKind === 'video' && { videoOptions }) };
  });
}
