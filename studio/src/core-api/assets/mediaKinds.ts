/*
 * Sorts paths into video, image, audio or 'other' by their ending alone; the content is never
 * read.
 */
import { suffixOf } from '#studio/state/files/assetFiles.ts';

export const MEDIA_KINDS = ['video', 'image', 'audio'] as const;
export type MediaKind = (typeof MEDIA_KINDS)[number];

/**
 * Endings are in lower case with their dot, to match what suffixOf gives.
 */
const ENDINGS: Record<MediaKind, readonly string[]> = {
  video: ['.mp4', '.mov', '.webm', '.mkv', '.m4v', '.avi'],
  image: ['.png', '.jpg', '.jpeg', '.webp', '.gif', '.svg'],
  audio: ['.mp3', '.wav', '.aac', '.ogg', '.flac', '.m4a'],
};

export function classifyMediaKind(path: string): MediaKind | 'other' {
  const ending = suffixOf(path);
  return MEDIA_KINDS.find((kind) => ENDINGS[kind].includes(ending)) ?? 'other';
}
