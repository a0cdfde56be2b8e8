// The cache of a project's converted media, found by the content of the source and the options of the conversion.
import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, lstat, mkdir, stat } from 'node:fs/promises';
import { dirname, join, parse, resolve } from 'node:path';
import { ownPlace } from '../project/ownPlaces.ts';
import { nullWhenMissing, readJsonRecord } from '../project/projectFs.ts';
import { createQueues } from '../bridge/queue.ts';
import { moveFileAtomicStrict, writeFileFlushed } from '../project/strictWrite.ts';
import { dropRemains, dropUnfinished, flushFile, moveIfFree, unfinishedIn, writeWhole } from '../project/wholeFiles.ts';
import { type BuildCancelToken, TRANSCODE_CANCELLED } from './buildCancellation.ts';
import type { TranscodeResult } from './ffmpegJob.ts';
import { computeFileSha256, getNonEmptyMediaFileSize } from './mediaFiles.ts';
import { SourceDigests } from './sourceDigests.ts';

/** Part of every cache key, so a new number invalidates all artifacts. */
const ALGORITHM_VERSION = 1;

export interface MediaArtifact {
  path: string;
  cacheHit: boolean;
  result: TranscodeResult;
}

type Generate = (outputPath: string) => Promise<TranscodeResult>;

const inFlight = new Map<string, Promise<MediaArtifact>>();
const caches = new Map<string, Promise<SourceDigests>>();

/** Returns the cached artifact, or has `generate` make it. `cancelToken` doesn't stop `generate`. */
export async function getOrCreateMediaArtifact(
  projectRoot: string,
  inputPath: string,
  operation: string,
  options: object,
  extension: string,
  generate: Generate,
  cancelToken?: BuildCancelToken,
): Promise<MediaArtifact> {
  const ending = `.${extension.replace(/^\./, '').toLowerCase()}`;
  if (!/^\.[a-z0-9]+$/.test(ending)) throw new Error('Invalid media artifact extension');
  const canonicalOptions = stableValue(options);
  const sourceSha256 = await digestSource(projectRoot, inputPath, cancelToken);

  // Stored files are found by a digest of this text, so its fields and their order must never change.
  const key = JSON.stringify({
    version: ALGORITHM_VERSION,
    sourceSha256,
    operation,
    options: canonicalOptions,
    extension: ending,
  });
  const path = join(await cacheFolderOf(projectRoot), createHash('sha256').update(key).digest('hex') + ending);
  return shareTask(path, cancelToken, () => createArtifact(path, ending, generate));
}

export const cacheFolderOf = (projectRoot: string): Promise<string> =>
  ownPlace(resolve(projectRoot), '.HV/cache/media-artifacts');

/** The SHA-256 of a project's file, from the cache if possible. */
export async function digestSource(projectRoot: string, path: string, cancelToken?: BuildCancelToken): Promise<string> {
  const folder = await cacheFolderOf(projectRoot);
  const opened = caches.get(folder) ?? openCache(resolve(projectRoot), folder);
  caches.set(folder, opened);
  return (await opened).digest(resolve(path), cancelToken);
}

async function openCache(projectRoot: string, folder: string): Promise<SourceDigests> {
  await dropRemains(folder);
  return new SourceDigests(projectRoot, folder);
}

/** Requests for the same artifact share one task. If the first caller cancels it, another one starts it again. */
async function shareTask(
  path: string,
  cancelToken: BuildCancelToken | undefined,
  start: () => Promise<MediaArtifact>,
): Promise<MediaArtifact> {
  for (let task = inFlight.get(path); task; task = inFlight.get(path)) {
    try {
      return await task;
    } catch (error) {
      if (!isCancellation(error) || cancelToken?.isCancelled) throw error;
    }
  }
  const task = start().finally(() => inFlight.delete(path));
  inFlight.set(path, task);
  return task;
}

async function createArtifact(path: string, ending: string, generate: Generate): Promise<MediaArtifact> {
  const cached = await readCached(path);
  if (cached) return { path, cacheHit: true, result: cached };

  // A folder lets the file have its final extension, by which ffmpeg chooses the format.
  const staging = unfinishedIn(dirname(path));
  await mkdir(staging, { recursive: true });
  const temporary = join(staging, `made${ending}`);
  try {
    const made = await generate(temporary);
    if (made.cancelled) throw new Error(TRANSCODE_CANCELLED, { cause: made.error ?? TRANSCODE_CANCELLED });
    if (!made.success) throw new Error(`Media artifact generation failed: ${made.error ?? 'unknown error'}`);
    const result = { ...made, outputSize: await getNonEmptyMediaFileSize(temporary) };
    await Promise.all([flushFile(temporary), writeFileFlushed(recordOf(temporary), JSON.stringify(result))]);
    await moveFileAtomicStrict(recordOf(temporary), recordOf(path));
    await moveFileAtomicStrict(temporary, path);
    return { path, cacheHit: false, result };
  } finally {
    await dropUnfinished(staging);
  }
}

const recordOf = (artifactPath: string): string => `${artifactPath}.json`;

/** Reads the record of an artifact. Null if the artifact is incomplete, or a link, which may lead to a private file. */
async function readCached(path: string): Promise<TranscodeResult | null> {
  const [state, record] = await Promise.all([path, recordOf(path)].map((each) => lstat(each).catch(nullWhenMissing)));
  if (!state?.isFile() || !record?.isFile()) return null;
  const result = await readJsonRecord(recordOf(path));
  if (!result || !isFinishedResult(result) || result.outputSize !== state.size) return null;
  return { ...result, durationMs: 0 };
}

function isFinishedResult(record: object): record is TranscodeResult {
  const { success, cancelled, usedEncoder, outputSize, width, height, duration } = record as Partial<TranscodeResult>;
  const isMeasure = (value: unknown) => value === undefined || (Number.isFinite(value) && (value as number) >= 0);
  const isDone = success === true && !cancelled && typeof usedEncoder === 'string';
  return isDone && Number(outputSize) > 0 && [width, height, duration].every(isMeasure);
}

export const isCancellation = (error: unknown): boolean =>
  error instanceof Error && error.message === TRANSCODE_CANCELLED;

/** Sorts the options and drops undefined ones, so that equal options give equal cache keys. */
function stableValue(value: unknown): unknown {
  if (value === null || typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value)) return value;
  if (Array.isArray(value)) return value.map(stableValue);
  if (typeof value === 'object' && [Object.prototype, null].includes(Object.getPrototypeOf(value) as object | null)) {
    const present = Object.entries(value).filter(([, field]) => field !== undefined);
    const sorted = present.toSorted(([a], [b]) => (a < b ? -1 : 1));
    return Object.fromEntries(sorted.map(([key, field]) => [key, stableValue(field)]));
  }
  throw new Error('Media artifact options must contain only finite JSON values');
}

// Copies for the author

const publications = createQueues();

/**
 * Copies an artifact into the author's folders, and returns the path. A different file at `target` may hold the
 * author's changes. It stays, and the copy gets a number, unless `mayReplace` allows to replace it.
 */
export async function publishMediaArtifact(
  source: string,
  target: string,
  mayReplace?: (path: string) => Promise<boolean>,
): Promise<string> {
  const { dir, name, ext } = parse(target);
  for (let n = 1; ; n++) {
    const place = n === 1 ? target : join(dir, `${name}-${n}${ext}`);
    if (await publications(place, () => publish(source, place, mayReplace))) return place;
  }
}

/** Returns false if another file is at `target` and stays there. */
async function publish(
  source: string,
  target: string,
  mayReplace = (_path: string) => Promise.resolve(false),
): Promise<boolean> {
  const state = await stat(source);
  if (!state.isFile() || state.size === 0) throw new Error(`媒体发布源为空: ${source}`);
  // `lstat`, since a link to a missing drive occupies the name too.
  const present = await lstat(target).catch(nullWhenMissing);
  if (present?.isFile() && present.size === state.size) {
    const [wanted, found] = await Promise.all([computeFileSha256(source), computeFileSha256(target)]);
    if (wanted === found) return true;
  }
  if (present && !(await mayReplace(target))) return false;
  await mkdir(dirname(target), { recursive: true });
  return writeWhole(
    dirname(target),
    (unfinished) => copyFile(source, unfinished, constants.COPYFILE_FICLONE),
    async (whole) => {
      // Copying a film takes time, and another file may have been put there meanwhile.
      if (moveIfFree(whole, target)) return true;
      const isReplaced = await mayReplace(target);
      await (isReplaced ? moveFileAtomicStrict(whole, target) : dropUnfinished(whole));
      return isReplaced;
    },
  );
}

export const statIfExists = (path: string) => stat(path).catch(nullWhenMissing);
