/**
 * Gives the first frames of videos on the canvas. The main process makes those of project files and keeps them on
 * disk; the page decodes all others. Cards that show the same video share one still.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { abortError, decodeFirstFrame, decoding, UnplayableVideoError } from './decodeFirstFrame.ts';
import { getLruEntry, setLruEntry, trimLru } from '#studio/platform/lru.ts';
import { localPathOf } from '../saving/projectFileUrl.ts';
import { getProjectStill, registerThumbnailClearHandler } from './thumbnails.ts';

const settings = {
  mode: 'mount' as 'mount' | 'hover' | 'off',
  cacheSize: 300,
};

interface Task {
  abort: AbortController;
  consumers: number;
  promise: Promise<string>;
}

/** Finished stills and running tasks, both by the video's address. */
const stills = new Map<string, string>();
const pendingTasks = new Map<string, Task>();

export function setFirstFramePerfConfig({
  width = decoding.width,
  concurrency = decoding.concurrency,
  ...patch
}: Partial<typeof settings & typeof decoding>): void {
  Object.assign(decoding, { width, concurrency });
  Object.assign(settings, patch);
  trimLru(stills, settings.cacheSize);
}

export const getCachedThumbnail = (src: string): string | undefined => getLruEntry(stills, src);

export function clearNodeVideoThumbnailCache(): void {
  stills.clear();
  const tasks = [...pendingTasks.values()];
  pendingTasks.clear();
  tasks.forEach(({ abort }) => abort.abort());
}
registerThumbnailClearHandler(clearNodeVideoThumbnailCache);

/** Returns the path in the project for a file's address; undefined if the file is outside the project. */
export function projectRelativePath(src: string, root: string): string | undefined {
  const folder = `${root.replaceAll('\\', '/').replace(/\/+$/, '')}/`;
  const path = localPathOf(src);
  if (!path?.startsWith(folder) || path.split('/').includes('..')) return undefined;
  return path.slice(folder.length) || undefined;
}

async function generateThumbnail(src: string, root: string | null, signal: AbortSignal): Promise<string> {
  const path = root && projectRelativePath(src, root);
  if (path && globalThis.vantoroDesktop) {
    const still = await getProjectStill(root, path, decoding.width);
    if (signal.aborted) throw abortError();
    // If no thumbnail could be made, the answer is the video's own address. Then the page decodes the frame.
    if (still && still !== src) return still;
  }
  return decodeFirstFrame(src, signal);
}

export interface ThumbnailRequest {
  promise: Promise<string>;
  /** Withdraws this request. The page stops decoding when no other request for the video is left. */
  cancel: () => void;
}

export function requestNodeVideoThumbnail(src: string, root: string | null): ThumbnailRequest {
  const cached = getCachedThumbnail(src);
  if (cached || settings.mode === 'off') return { promise: Promise.resolve(cached ?? ''), cancel: () => undefined };
  const task = pendingTasks.get(src) ?? startTask(src, root);
  task.consumers++;
  let isWithdrawn = false;
  return {
    promise: task.promise,
    cancel: () => {
      if (isWithdrawn) return;
      isWithdrawn = true;
      task.consumers--;
      if (task.consumers > 0 || pendingTasks.get(src) !== task) return;
      pendingTasks.delete(src);
      task.abort.abort();
    },
  };
}

function startTask(src: string, root: string | null): Task {
  const abort = new AbortController();
  const isCurrent = () => pendingTasks.get(src) === task;
  const promise = generateThumbnail(src, root, abort.signal)
    .then((still) => {
      if (isCurrent()) setLruEntry(stills, src, still, settings.cacheSize);
      return still;
    })
    .finally(() => isCurrent() && pendingTasks.delete(src));
  const task: Task = { abort, consumers: 0, promise };
  pendingTasks.set(src, task);
  return task;
}

/** Returns the still of a node's video; undefined until it is ready. */
export function useNodeVideoThumbnail(
  src: string,
  root: string | null,
  enabled: boolean,
  onUnplayable?: () => void,
): string | undefined {
  const [found, setFound] = useState({ src: '', still: '' });
  // Other failures, such as a timeout, are not reported: the card just stays without a still.
  const onFailure = useEffectEvent((error: unknown) => {
    if (error instanceof UnplayableVideoError) onUnplayable?.();
  });
  useEffect(() => {
    if (!enabled || !src) return undefined;
    let isWanted = true;
    const { promise, cancel } = requestNodeVideoThumbnail(src, root);
    promise.then(
      (still) => isWanted && setFound({ src, still }),
      (error: unknown) => isWanted && onFailure(error),
    );
    return () => {
      isWanted = false;
      cancel();
    };
  }, [src, root, enabled]);
  return (found.src === src ? found.still : stills.get(src)) || undefined;
}
