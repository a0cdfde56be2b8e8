/** Scenes last as long as their videos, also when one is rendered again under the same name. */
import { logicalAssetPath, type PloqScene } from '#schema';
import { dismissNotice, notify } from '#studio/components/notice.tsx';
import { firstNames, translate } from '#studio/i18n/language.tsx';
import type { DocumentEditMeta } from '../document/commitDocumentEdit.ts';
import type { OpenWork } from '../document/openDocument.ts';
import { roundVideoDurationSeconds } from '../media/durationProbe.ts';
import { measureSceneVideo } from '../media/sceneVideo.ts';
import { describeLostTimes, handlesPatchFor } from './endExits.ts';
import { mapChanged, withFields } from './records.ts';

/** Seconds. The films of a template are drawn out by less. */
const BARELY_SEEN = 0.5;

export const newLengthText = (scenes: readonly PloqScene[], n: number): string =>
  translate('canvas.video_length_changed', '「{scenes}」的视频现在长 {n}s', {
    scenes: firstNames(scenes.map(({ label }) => label)),
    n,
  });

/**
 * Gives the scenes of a video its new length, as far as they lasted as long as the former video did. Others may be shorter on purpose,
 * and where an exit or a loop would be lost the video may have been rendered by half: the author is asked about these.
 */
export async function followNewCut(work: OpenWork, video: string, formerLength = 0): Promise<void> {
  // A scene whose length is open follows by itself.
  const isOfVideo = ({ videoAssetId, totalDuration }: PloqScene) =>
    totalDuration > 0 && logicalAssetPath(videoAssetId) === video;
  const scenes = () => work.current?.chapters.flatMap((chapter) => chapter.scenes.filter(isOfVideo)) ?? [];
  if (scenes().length === 0) return;
  const measured = await measureSceneVideo(work.current?.resources, work.projectRoot, video);
  const totalDuration = roundVideoDurationSeconds(measured);
  if (totalDuration === 0 || totalDuration === roundVideoDurationSeconds(formerLength)) return;

  const aligned = (scene: PloqScene): PloqScene =>
    withFields(scene, { totalDuration, ...handlesPatchFor(scene, { totalDuration }, false) });
  const lossesOf = (scene: PloqScene) => describeLostTimes(scene, aligned(scene));
  const follows = (scene: PloqScene) => Math.abs(scene.totalDuration - formerLength) <= 0.1 && !lossesOf(scene);
  const align = (isMeant: (scene: PloqScene) => boolean, meta: DocumentEditMeta) => {
    const change = (scene: PloqScene) => (isOfVideo(scene) && isMeant(scene) ? aligned(scene) : scene);
    work.edit((state) => {
      const chapters = mapChanged(state.chapters, (chapter) =>
        withFields(chapter, { scenes: mapChanged(chapter.scenes, change) }),
      );
      return withFields(state, { chapters });
    }, meta);
  };
  const id = `new-cut:${video}`;
  align(follows, { isLasting: true, isAsked: false });
  const others = scenes().filter((scene) => Math.abs(scene.totalDuration - totalDuration) > BARELY_SEEN);
  if (others.length === 0) return dismissNotice(id);
  notify('warning', newLengthText(others, totalDuration), {
    id,
    description: others.map(lossesOf).filter(Boolean).join('\n'),
    duration: 60_000,
    action: {
      label: translate('inspector.scene.duration_align_video', '对齐视频 {n}s', { n: totalDuration }),
      run: () => align(() => true, { description: '修改节点属性' }),
    },
  });
}
