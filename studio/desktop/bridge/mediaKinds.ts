// Which converter a file needs, by its ending. Pages and the main process must agree on it.

const ENDINGS = {
  video: /\.(?:mp4|mov|mkv|webm|avi|m4v|flv)$/i,
  image: /\.(?:png|jpe?g|bmp|webp)$/i,
  audio: /\.(?:mp3|wav|m4a|aac|flac|ogg)$/i,
};

export type MediaKind = keyof typeof ENDINGS;

export const mediaKindOf = (path: string): MediaKind | 'other' =>
  (['video', 'image', 'audio'] as const).find((kind) => ENDINGS[kind].test(path)) ?? 'other';
