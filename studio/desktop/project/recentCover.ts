// Reads a project's cover for the start page. The folder may come from anywhere, so story files and pictures that are
// links, lie outside it, are too large or change while they are read are refused.
import { createHash } from 'node:crypto';
import { constants, type Stats } from 'node:fs';
import { lstat, open, readFile } from 'node:fs/promises';
import { extname, isAbsolute, join, relative, sep } from 'node:path';
import { WINDOWS_DEVICE_NAME } from '../bridge/itemNames.ts';
import { askFolder } from './folderAnswers.ts';
import { realPath, sameFile } from './projectFs.ts';
import { errorCode } from './strictWrite.ts';
import { isTemplateAddress } from '../templates/addresses.ts';
import { isRecord } from '../unknownValues.ts';

const RECENT_COVER_INPUT_MAX_BYTES = 20 * 1024 * 1024;
const MAIN_MAX_BYTES = 1024 * 1024;
/** A large work's asset list takes several megabytes. */
const RESOURCES_MAX_BYTES = 20 * 1024 * 1024;
const RECENT_COVER_THUMBNAIL_MAX_DIMENSION = 360;
const RECENT_COVER_THUMBNAIL_MAX_BYTES = 128 * 1024;
const JPEG_QUALITY = 80;
/** Long enough to read a large picture on a busy machine. */
const READING_MS = 10_000;
/** If no thumbnail can be made from these formats, the page gets the file itself. */
const NATIVE_IMAGE_UNRELIABLE_FORMATS = ['image/webp', 'image/avif'];

class CoverReadError extends Error {
  constructor(readonly reason: string) {
    super(reason);
  }
}
const refuse = (reason: string): never => {
  throw new CoverReadError(reason);
};

interface Picture {
  file: Stats;
  mime: string;
  bytes: Buffer;
}

/** The last thumbnail and its source's state, by project: the start page shows the same covers again and again. */
const thumbnails = new Map<string, { file: Stats; thumbnail: string }>();
/** Reasons that needn't be logged again, by project. */
const failures = new Map<string, Set<string>>();

/** An address for the picture. Undefined if the cover can't be read, so that the list of projects never fails. */
export async function readRecentProjectCover(projectRoot: string): Promise<string | undefined> {
  try {
    const cover = await readCover(projectRoot);
    // A cloud cover's address proves nothing about the local files, so their failures stay noted.
    if (!cover?.startsWith('https://')) failures.delete(projectRoot);
    return cover;
  } catch (error) {
    logOnce(projectRoot, reasonOf(error));
    return undefined;
  }
}

/** Makes the thumbnail after `askFolder` has returned, so that other calls can use the drive meanwhile. */
async function readCover(projectRoot: string): Promise<string | undefined> {
  const found = await askFolder(projectRoot, () => findCover(projectRoot), READING_MS);
  if (found === undefined || typeof found === 'string') return found;
  const { file, mime, bytes } = found;
  try {
    const thumbnail = await createRecentCoverThumbnail(bytes);
    thumbnails.set(projectRoot, { file, thumbnail });
    return thumbnail;
  } catch (error) {
    if (!NATIVE_IMAGE_UNRELIABLE_FORMATS.includes(mime)) throw error;
    return `data:${mime};base64,${bytes.toString('base64')}`;
  }
}

/** The address of a cloud cover or of a known thumbnail, or else the picture itself. */
async function findCover(projectRoot: string): Promise<string | Picture | undefined> {
  const root = await canonicalRoot(projectRoot);
  const sources = [await readMetadata(root, 'main.json', MAIN_MAX_BYTES)];
  const main = record(JSON.parse(String(sources[0]!.bytes)));
  let reference = record(main.meta).gameCoverAssetId ?? '';
  if (typeof reference !== 'string') return refuse('invalid-cover-reference');
  reference = reference.trim();
  if (!reference) return undefined;

  if (main.resources !== undefined) {
    const path = localRelativePath(record(main.resources).path);
    const resources = await readMetadata(root, path, RESOURCES_MAX_BYTES);
    sources.push(resources);
    reference = coverReference(JSON.parse(String(resources.bytes)), reference as string);
  }
  const path = localRelativePath(reference);
  if (!/\.(png|jpe?g|gif|webp|avif)$/i.test(path)) refuse('unsupported-image');
  const remote = await readCloudDraftCoverUrl(root, path);
  if (remote) return remote;

  const file = await lstat(await sourcePath(root, path));
  const known = thumbnails.get(projectRoot);
  if (known && sameFile(known.file, file)) return known.thumbnail;
  const bytes = await readBounded(root, path, RECENT_COVER_INPUT_MAX_BYTES, 'input-limit');
  for (const { path: source, limit, bytes: before } of sources) {
    const now = await readMetadata(root, source, limit);
    if (!now.bytes.equals(before)) refuse('snapshot-changed');
  }
  return { file, mime: imageMime(path, bytes), bytes };
}

async function canonicalRoot(projectRoot: string): Promise<string> {
  if (!isAbsolute(projectRoot) || (await lstat(projectRoot)).isSymbolicLink()) refuse('invalid-project-root');
  const root = await realPath(projectRoot);
  return (await lstat(root)).isDirectory() ? root : refuse('invalid-project-root');
}

function record(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : refuse('invalid-metadata');
}

/** Finds the address of an image asset by its id. A reference that is no asset's id is a path itself. */
function coverReference(resources: unknown, reference: string): string {
  const { images } = record(resources);
  const folders = images === undefined ? [] : [images];
  for (let folder = folders.shift(); folder !== undefined; folder = folders.shift()) {
    const { assets, children } = record(folder);
    if (!Array.isArray(assets) || !Array.isArray(children)) return refuse('invalid-resources');
    const asset: unknown = assets.find((candidate) => record(candidate).id === reference);
    if (asset)
      return (
        [record(asset).url, record(asset).ossKey]
          .map((text) => (typeof text === 'string' ? text.trim() : ''))
          .find(Boolean) ?? ''
      );
    folders.unshift(...children);
  }
  return reference;
}

// oxlint-disable-next-line no-control-regex -- such characters are what it finds
const NOT_IN_NAMES = /[:\u0000-\u001f\u007f]/;

function localRelativePath(value: unknown): string {
  if (typeof value !== 'string' || !value || value.length > 4096 || NOT_IN_NAMES.test(value) || isAbsolute(value)) {
    return refuse('non-local-path');
  }
  const parts = value.replaceAll('\\', '/').split('/');
  const isUnsafe = (part: string) => part === '' || /[. ]$/.test(part) || WINDOWS_DEVICE_NAME.test(part);
  return parts.some(isUnsafe) ? refuse('unsafe-relative-path') : parts.join('/');
}

/** Goes down the path one part at a time: no part may be a link or lie outside the project. */
async function sourcePath(root: string, relativePath: string): Promise<string> {
  let path = root;
  for (const part of localRelativePath(relativePath).split('/')) {
    path = join(path, part);
    if ((await lstat(path)).isSymbolicLink()) refuse('symlink');
    assertInside(root, await realPath(path));
  }
  return path;
}

function assertInside(root: string, target: string): void {
  const way = relative(root, target);
  if (isAbsolute(way) || way === '..' || way.startsWith(`..${sep}`)) refuse('outside-project');
}

const readMetadata = async (root: string, path: string, limit: number) => ({
  path,
  limit,
  bytes: await readBounded(root, path, limit, 'metadata-limit'),
});

async function readBounded(root: string, relativePath: string, limit: number, tooLarge: string): Promise<Buffer> {
  const path = await sourcePath(root, relativePath);
  const before = await lstat(path);
  if (!before.isFile() || before.size === 0) refuse('file-size-or-type');
  if (before.size > limit) refuse(tooLarge);

  const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    if (!sameFile(before, await file.stat())) refuse('file-changed');
    await sourcePath(root, relativePath);
    const buffer = Buffer.alloc(before.size + 1);
    let length = 0;
    for (let read = 1; read > 0 && length < buffer.length; length += read) {
      ({ bytesRead: read } = await file.read(buffer, length, buffer.length - length));
    }
    await sourcePath(root, relativePath);
    const isWhole =
      length === before.size && sameFile(before, await file.stat()) && sameFile(before, await lstat(path));
    return isWhole ? buffer.subarray(0, length) : refuse('file-changed');
  } finally {
    await file.close();
  }
}

/** The picture's MIME type. Fails unless the name's ending and the first bytes agree. */
function imageMime(path: string, bytes: Buffer): string {
  const text = (from: number, to: number) => bytes.toString('latin1', from, to);
  const isJpeg = text(0, 3) === '\u00ff\u00d8\u00ff';
  const kinds: Record<string, [isOfKind: boolean, mime: string]> = {
    '.png': [text(0, 8) === '\u0089PNG\r\n\u001a\n', 'image/png'],
    '.jpg': [isJpeg, 'image/jpeg'],
    '.jpeg': [isJpeg, 'image/jpeg'],
    '.gif': [['GIF87a', 'GIF89a'].includes(text(0, 6)), 'image/gif'],
    '.webp': [text(0, 4) === 'RIFF' && text(8, 12) === 'WEBP', 'image/webp'],
    '.avif': [text(4, 8) === 'ftyp' && ['avif', 'avis'].includes(text(8, 12)), 'image/avif'],
  };
  const [isOfKind, mime] = kinds[extname(path).toLowerCase()] ?? [false, ''];
  return isOfKind ? mime : refuse('unsupported-image');
}

async function createRecentCoverThumbnail(image: Buffer): Promise<string> {
  if (image.length > RECENT_COVER_INPUT_MAX_BYTES) refuse('input-limit');
  // The library is loaded with the first cover, so that the application starts without waiting for it.
  const { default: sharp } = await import('sharp');
  const size = await sharp(image)
    .metadata()
    .catch(() => refuse('decode-failed'));
  const { width, height } = size.autoOrient;
  if (!width || !height) return refuse('decode-failed');
  const scale = Math.min(1, RECENT_COVER_THUMBNAIL_MAX_DIMENSION / Math.max(width, height));
  const fitted = [width, height].map((side) => Math.max(1, Math.floor(side * scale))) as [number, number];
  const jpeg = await sharp(image)
    .autoOrient()
    .resize(...fitted, { fit: 'fill' })
    .jpeg({ quality: JPEG_QUALITY })
    .toBuffer()
    .catch(() => refuse('encode-failed'));
  if (jpeg.length > RECENT_COVER_THUMBNAIL_MAX_BYTES) refuse('thumbnail-output-limit');
  return `data:image/jpeg;base64,${jpeg.toString('base64')}`;
}

/** The web address of a cloud draft's cover, while that isn't downloaded yet. */
async function readCloudDraftCoverUrl(root: string, path: string): Promise<string | undefined> {
  try {
    const { assets } = record(JSON.parse(await readFile(join(root, 'vts-remote.json'), 'utf8')));
    const { downloaded, downloadUrl } = record(record(assets)[path]);
    return downloaded !== true && isTemplateAddress(downloadUrl) ? (downloadUrl as string) : undefined;
  } catch {
    return undefined;
  }
}

function reasonOf(error: unknown): string {
  if (error instanceof CoverReadError) return error.reason;
  if (error instanceof SyntaxError) return 'invalid-json';
  const code = errorCode(error);
  if (code === 'ENOENT') return 'missing';
  return code === 'EACCES' || code === 'EPERM' ? 'permission-denied' : 'filesystem-read-failed';
}

function logOnce(projectRoot: string, reason: string): void {
  const logged = failures.get(projectRoot) ?? new Set();
  failures.set(projectRoot, logged);
  if (logged.has(reason)) return;
  logged.add(reason);
  const projectRef = createHash('sha256').update(projectRoot).digest('hex').slice(0, 12);
  const log = reason === 'missing' ? console.debug : console.warn;
  log('[recentProjectCover] cover unavailable', { projectRef, reason });
}
