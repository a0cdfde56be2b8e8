import type { NodeFields } from '#studio/state/edits/nodes.ts';

export type MediaKind = 'video' | 'image' | 'audio' | 'other';

const KINDS: readonly [MediaKind, RegExp][] = [
  ['video', /\.(?:mp4|mov|webm|m4v|avi|mkv)$/i],
  ['image', /\.(?:png|jpe?g|webp|gif|svg)$/i],
  ['audio', /\.(?:mp3|wav|m4a|aac|ogg|flac)$/i],
];

export function classifyCloudMedia(fileName: string): MediaKind {
  return KINDS.find(([, pattern]) => pattern.test(fileName))?.[0] ?? 'other';
}

/** The fields that link a media file to a story node. Null if such a node can't have a file of that kind. */
export function bindMedia(nodeKind: 'scene' | 'interaction', kind: MediaKind, path: string): NodeFields | null {
  if (kind === 'video') return { videoAssetId: path };
  if (kind === 'image' && nodeKind === 'scene') return { coverAssetId: path };
  if (kind === 'audio' && nodeKind === 'interaction') return { inheritThemeBgm: false, bgm: { audioAssetId: path } };
  return null;
}
