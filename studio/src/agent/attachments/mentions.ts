/** Finds the project files that a message's text mentions. */
import { extractAtMentions } from '#studio/core-api/mentions/scan.ts';

export interface AttachRef {
  mention: string;
  kind: 'docs' | 'code' | 'assets';
  preview: 'image' | 'video' | 'file';
  relativePath: string;
  fileName: string;
}

/**
 * Goes by the extension alone, in any case; the file is not opened.
 */
function previewOf(path: string): AttachRef['preview'] {
  if (/\.(?:png|jpe?g|webp|gif|svg|bmp)$/i.test(path)) return 'image';
  return /\.(?:mp4|mov|webm|mkv|m4v|avi)$/i.test(path) ? 'video' : 'file';
}

export const parseAttachRefs = (text: string): AttachRef[] =>
  extractAtMentions(text).flatMap((mention) => {
    const [, kind, path] = /^@(docs|code|assets)\/(.+)$/.exec(mention) ?? [];
    if (!path) return [];
    const relativePath = path.replaceAll('\\', '/');
    const fileName = relativePath.split('/').at(-1)!;
    return [{ mention, kind: kind as AttachRef['kind'], preview: previewOf(fileName), relativePath, fileName }];
  });

export const agentImageRefs = (text: string): AttachRef[] =>
  parseAttachRefs(text).filter(({ kind, preview }) => kind === 'assets' && preview === 'image');
