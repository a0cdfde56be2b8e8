/** Stickers over a loop go by its time. What an edit cuts off its end would take along, unseen, those that come only then. */
import type { PloqSnapshot, StageEntity, UniversalStageData } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { joined, translate } from '#studio/i18n/language.tsx';
import { resolveRenderHandle } from '../edits/connections.ts';
import { round2 } from '../edits/endExits.ts';
import { mapChanged, withFields } from '../edits/records.ts';

/** The length of a loop in seconds, before an edit and after it. */
interface Cut {
  from: number;
  to: number;
}

/** The work after an edit, in which these stickers have their moment inside the loop again. The author is told which. */
export function keepStickersInLoops(before: PloqSnapshot, after: PloqSnapshot): PloqSnapshot {
  const cuts = findCuts(before, after);
  if (cuts.size === 0) return after;
  const kept = new Set<string>();
  const keepIn = (stage: UniversalStageData, cut: Cut) =>
    withFields(stage, {
      entities: mapChanged(stage.entities, (sticker) => {
        const next = withinLoop(sticker, cut);
        if (next !== sticker) kept.add(sticker.name);
        return next;
      }),
    });
  const chapters = mapChanged(after.chapters, (chapter) => {
    const interactions = mapChanged(chapter.interactions, (interaction) => {
      const { id, stage, videoAssetId } = interaction;
      const cut = cuts.get(id);
      return cut && stage && !videoAssetId ? withFields(interaction, { stage: keepIn(stage, cut) }) : interaction;
    });
    return withFields(chapter, { interactions });
  });
  if (kept.size > 0) {
    const text = translate(
      'stage.timeline.kept_in_loop',
      '循环变短了。原本在被截掉的时间里才出现的贴片，已改为在循环内出现：{names}',
      { names: joined(kept) },
    );
    notify('warning', text, { duration: READING_MS });
  }
  return withFields(after, { chapters });
}

const READING_MS = 15_000;

/** In seconds. What comes later than this before a loop's end can hardly be seen, let alone pressed. */
const LAST_MOMENT = 0.2;

/** By the interactions that lie over the loops. */
function findCuts(before: PloqSnapshot, after: PloqSnapshot): Map<string, Cut> {
  const cuts = new Map<string, Cut>();
  const replaced = before.chapters.filter((chapter) => !after.chapters.includes(chapter));
  const former = new Map(replaced.flatMap(({ scenes }) => scenes.map((scene) => [scene.id, scene])));
  for (const { scenes, connections } of after.chapters) {
    for (const scene of scenes) {
      const handles = former.get(scene.id)?.handles;
      if (!handles || handles === scene.handles) continue;
      for (const { id, loopDuration: to } of scene.handles) {
        // Over a still, the clock of the interaction counts, which has no end.
        const from = handles.find((handle) => handle.id === id)?.loopDuration || Infinity;
        if (to <= 0 || to >= from) continue;
        for (const { source, sourceHandle, target } of [...connections, ...after.main.globalConnections])
          if (source === scene.id && resolveRenderHandle(scene, sourceHandle) === id) cuts.set(target, { from, to });
      }
    }
  }
  return cuts;
}

function withinLoop(sticker: StageEntity, { from, to }: Cut): StageEntity {
  const end = round2(Math.max(0, to - LAST_MOMENT));
  const isCutOff = (time = 0) => time > end && time < from;
  const showsByTime = sticker.defaultVisibility !== 'hidden';
  return withFields(sticker, {
    ...(showsByTime && isCutOff(sticker.timeWindow?.from) && { timeWindow: { from: 0, to: -1 } }),
    receivers: mapChanged(sticker.receivers, (receiver) =>
      receiver.listenSourceType === 'time_video' && isCutOff(receiver.timeThreshold)
        ? { ...receiver, timeThreshold: end }
        : receiver,
    ),
  });
}
