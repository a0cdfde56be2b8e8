/** Warns of stickers that never appear, since the looping film under them starts again before their time comes. */
import type { PloqSnapshot, StageEntity } from '#schema';
import { dismissNotice, notify } from '#studio/components/notice.tsx';
import { joined, translate } from '#studio/i18n/language.tsx';
import { resolveRenderHandle } from '../edits/connections.ts';

const NOTICE = 'stickers-behind-loops';
const READING_MS = 15_000;
let isTold = false;

/** Names the stickers whose time a changed loop doesn't reach. They aren't moved, since the loop may grow again. */
export function tellOfStickersBehindLoops(before: PloqSnapshot, after: PloqSnapshot): void {
  const loops = findChangedLoops(before, after);
  if (loops.size === 0) return;
  const missed = new Set<string>();
  for (const { id, stage, videoAssetId } of after.chapters.flatMap(({ interactions }) => interactions)) {
    // An interaction with its own video doesn't follow the loop.
    const end = (!videoAssetId && loops.get(id)) || Infinity;
    for (const sticker of stage?.entities ?? []) if (isBehind(sticker, end)) missed.add(sticker.name);
  }
  const wasTold = isTold;
  isTold = missed.size > 0;
  if (!isTold) {
    if (wasTold) dismissNotice(NOTICE);
    return;
  }
  const text = translate(
    'stage.timeline.behind_loop_end',
    '循环在这些贴片的时间之前就结束了，它们不会出现或响应：{names}',
    { names: joined(missed) },
  );
  notify('warning', text, { id: NOTICE, duration: READING_MS });
}

/** Returns the new loop length in seconds for each interaction whose loop has changed. 0 means no end. */
function findChangedLoops(before: PloqSnapshot, after: PloqSnapshot): Map<string, number> {
  const loops = new Map<string, number>();
  const replaced = before.chapters.filter((chapter) => !after.chapters.includes(chapter));
  const former = new Map(replaced.flatMap(({ scenes }) => scenes.map((scene) => [scene.id, scene])));
  for (const { scenes, connections } of after.chapters) {
    for (const scene of scenes) {
      const handles = former.get(scene.id)?.handles;
      if (!handles || handles === scene.handles) continue;
      for (const { id, loopDuration } of scene.handles) {
        if (handles.find((handle) => handle.id === id)?.loopDuration === loopDuration) continue;
        for (const { source, sourceHandle, target } of [...connections, ...after.main.globalConnections])
          if (source === scene.id && resolveRenderHandle(scene, sourceHandle) === id) loops.set(target, loopDuration);
      }
    }
  }
  return loops;
}

const isBehind = ({ defaultVisibility, timeWindow, receivers }: StageEntity, end: number): boolean =>
  (defaultVisibility !== 'hidden' && (timeWindow?.from ?? 0) >= end) ||
  receivers.some(({ listenSourceType, timeThreshold }) => listenSourceType === 'time_video' && timeThreshold >= end);
