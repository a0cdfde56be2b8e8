/** The razor: cuts the scene under the stage in two, at the frame that the monitor shows. */
import { sceneLength } from '#core';
import type { PloqScene } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { openDocument, type OpenWork } from '#studio/state/document/openWork.ts';
import { round2 } from '#studio/state/edits/endExits.ts';
import { findScene } from '#studio/state/edits/nodes.ts';
import { cutSceneVideo, splitSceneInWork } from '#studio/state/edits/splitScene.ts';
import { getView, setView } from '#studio/state/view/viewState.ts';
import type { StageSession } from '../session/session.ts';

/** Whether a cut is running. No second one may start, since it would use the video that the first one replaces. */
export const isSplitting = createSignalStore(false);

const isSplittableTime = (time: number, duration: number): boolean => time > 0.1 && time < round2(duration - 0.1);

/** The scene's moment that the monitor shows, in seconds; null where the scene can't be cut. */
export function splitTimeOf({ transportController }: StageSession, scene: PloqScene): number | null {
  const time = round2(transportController.getFilmTime());
  return isSplittableTime(time, sceneLength(scene) ?? 0) ? time : null;
}

/** Aborts a cut when its work is closed. A long video takes minutes to cut, and would block cuts in the next work. */
function watchClosing(work: OpenWork) {
  const closing = new AbortController();
  const stop = openDocument.subscribe(() => {
    if (openDocument.work !== work) closing.abort(new Error(translate('timeline.work_closed', '作品已关闭')));
  });
  return { signal: closing.signal, stop };
}

/** Goes on with the second half's page where the cut scene's ending is open: viewers no longer see the first one's. */
function showEndingOf(second: PloqScene | undefined, cutSceneId: string): void {
  const { stageContext } = getView();
  if (!second || stageContext?.targetType !== 'ending' || stageContext.targetId !== cutSceneId) return;
  setView({ stageContext: { ...stageContext, targetId: second.id, targetLabel: second.label } });
}

export async function splitSceneAtPlayhead(session: StageSession): Promise<void> {
  const scene = session.sceneUnderStage;
  const splitTime = scene && splitTimeOf(session, scene);
  if (!splitTime || isSplitting.get()) return;
  const { id: sceneId, videoAssetId: film } = scene;
  const notice = { id: 'stage-scene-split' };
  const { work } = openDocument;
  const before = work.current;
  const { signal, stop } = watchClosing(work);
  isSplitting.set(true);
  notify('loading', translate('timeline.splitting', '正在切分分镜…'), notice);
  let second: PloqScene | undefined;
  try {
    const { projectRoot } = session;
    const halves =
      film && projectRoot
        ? await cutSceneVideo(projectRoot, film, splitTime, signal)
        : { part1VideoAssetId: film, part2VideoAssetId: film };
    signal.throwIfAborted();
    session.onUpdateSnapshot((latest) => {
      const { snapshot, scene2 } = splitSceneInWork(latest, { sceneId, splitTime, ...halves });
      // The author may have renamed the file meanwhile, so the earlier work is updated before the comparison.
      const cutScene = findScene(before && work.upToDate(before), sceneId);
      if (findScene(latest, sceneId)?.videoAssetId !== cutScene?.videoAssetId)
        throw new Error(translate('timeline.video_changed', '场景视频已更换'));
      second = scene2;
      return snapshot;
    });
    showEndingOf(second, sceneId);
    const end = (sceneLength(scene) ?? 0).toFixed(2);
    notify(
      'success',
      translate(
        'stage.timeline.scene_split_into',
        '分镜已切分：前半段 (0~{splitTime}s) 与后半段 ({splitTime}~{end}s)，下游连线已自动对齐！',
        { splitTime, end },
      ),
      notice,
    );
  } catch (error) {
    notify(
      'error',
      translate('stage.timeline.scene_wasnt_split', '切分失败: {error}', { error: errorText(signal.reason ?? error) }),
      notice,
    );
  } finally {
    stop();
    isSplitting.set(false);
  }
}
