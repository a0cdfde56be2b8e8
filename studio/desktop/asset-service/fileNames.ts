/** Makes the file names of downloaded assets. */
import { extname } from 'node:path/posix';
import { sanitizeItemName } from '../bridge/itemNames.ts';

const FALLBACK_NAME = '素材';
const EXTENSION = /^\.[a-z\d]{1,8}$/i;

const EXTENSION_OF_TYPE = new Map([
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/webp', '.webp'],
  ['image/gif', '.gif'],
  ['video/mp4', '.mp4'],
  ['audio/mpeg', '.mp3'],
  ['audio/wav', '.wav'],
  ['audio/mp4', '.m4a'],
]);

/** Removes dots at the start, since the asset tree hides such names, and double dots, which tools refuse. */
export const sanitizeBaseName = (name: string): string =>
  sanitizeItemName(name)
    .replace(/\.{2,}/g, '.')
    .replace(/^[.\s]+/, '') || FALLBACK_NAME;

export const hasFallbackName = (fileName: string): boolean =>
  new RegExp(`^${FALLBACK_NAME}(-\\d+)?(\\.[^.]+)?$`).test(fileName);

export function sanitizeExt(ext: string, servicePath: string): string {
  const found = EXTENSION.test(ext) ? ext : extname(servicePath.replace(/[?#].*/, ''));
  return EXTENSION.test(found) ? found.toLowerCase() : '';
}

export const extFromContentType = (contentType?: string): string =>
  EXTENSION_OF_TYPE.get(contentType?.split(';')[0]?.trim().toLowerCase() ?? '') ?? '';
