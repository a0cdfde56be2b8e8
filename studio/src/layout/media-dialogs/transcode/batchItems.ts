import type { TranscodeBatchItem, TranscodeBatchRequest } from '#studio/platform/desktopBridge.ts';
import { type MediaKind, mediaKindOf } from '#studio/platform/mediaKinds.ts';
import { type BuildTranscodeSelection, resolveBuildTranscodeOptions } from '#studio/state/export/recipes.ts';

/** What the author can set for a batch. */
export type BatchChoice = BuildTranscodeSelection & Required<Pick<TranscodeBatchRequest, 'outputMode' | 'targetDir'>>;

/** The kind as which a file is converted. An unknown one is tried as a picture; if it is none, only that file fails. */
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
