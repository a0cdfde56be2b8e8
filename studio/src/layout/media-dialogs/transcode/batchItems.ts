import type { TranscodeBatchItem, TranscodeBatchRequest } from '#studio/platform/desktopBridge.ts';
import { type MediaKind, mediaKindOf } from '#studio/platform/mediaKinds.ts';
import { type BuildTranscodeSelection, resolveBuildTranscodeOptions } from '#studio/state/export/recipes.ts';

/** The settings of a batch. */
export type BatchChoice = BuildTranscodeSelection & Required<Pick<TranscodeBatchRequest, 'outputMode' | 'targetDir'>>;

/** Chooses how to convert a file. Unknown files are tried as pictures; if one fails, the others still go on. */
export function batchKindOf(path: string): MediaKind {
  const kind = mediaKindOf(path);
  return kind === 'other' ? 'image' : kind;
}

/** Lists the files with their settings. The preset is for videos alone: pictures and sounds get the defaults. */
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
