/** Adds, changes and removes exits in the middle of a scene's video. */
import { z } from 'zod';
import { clamp, sceneLength } from '#core';
import { type PloqHandle, PloqHandleSchema, type PloqScene } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { findEndExit } from '#studio/state/edits/endExits.ts';
import { randomDigits } from '#studio/state/edits/ids.ts';
import { defineStudioApi, StudioApiError } from '#studio/state/operations/studioApi.ts';
import { givenFields } from '../givenFields.ts';
import { freeId, timeId } from '../parameters.ts';
import { GUIDE_NOTE } from '../help/catalog.ts';
import { commitNodeFields, requireScene, sceneAddress } from './nodes.ts';

/** The length in seconds of a scene whose video hasn't been measured. */
const ASSUMED_DURATION = 60;

/**
 * Both the add and the update call build their parameters from these fields, so a change here
 * reaches both. Adding requires `timestamp`; updating overrides it as optional.
 */
const handleFields = {
  label: z.string().optional().describe('打点名称'),
  timestamp: z.number().describe('场景视频上的秒位'),
  loopDuration: z.number().optional().describe('待机循环切片的秒数；0 为不循环'),
  loopVolume: z.number().optional().describe('循环期间的音量，0-100'),
};
const handleId = z.string().describe('打点 ID，见场景的 handles[].id');

/** Inserts a handle by time, after others with the same time, so that `findEndExit` still finds the end exit. */
function withHandleAt(scene: PloqScene, handle: Partial<PloqHandle>, seconds: number): PloqHandle[] {
  // A time outside the video is pulled to the nearer end instead of being refused. In a scene
  // without a known length, 75 becomes 60 and -3 becomes 0.
  const timestamp = clamp(seconds, 0, sceneLength(scene) ?? ASSUMED_DURATION);
  // Drops the former entry with the same id, so that a move doesn't leave the handle in the list
  // twice. A new id matches nothing here.
  const others = scene.handles.filter(({ id }) => id !== handle.id);
  // The sort is stable, so appending first is what puts the handle behind its equals: a 5 added to
  // times 2, 5, 9 comes third. `toSorted` also leaves the snapshot's own array untouched.
  return [...others, PloqHandleSchema.parse({ ...handle, timestamp })].toSorted((a, b) => a.timestamp - b.timestamp);
}

/**
 * Returns silently for other handles, and also if the scene has no end exit. It judges by the
 * scene as it is before the edit, so call it before committing.
 */
function refuseEndExit(scene: PloqScene, id: string): void {
  if (findEndExit(scene.id, scene.handles, scene.totalDuration)?.id !== id) return;
  throw new StudioApiError('INVALID_ARGUMENT', `${id} 是场景的完播出口，随场景时长而定，不能移动或删除`);
}

export const addTimelineHandle = defineStudioApi({
  id: 'interaction.addTimelineHandle',
  category: 'interaction',
  access: 'mutation',
  writeClass: 'workspace',
  title: '添加时间轴交互打点',
  description: `在场景视频上添加打点，设定触发秒位、待机循环切片及其音量。设计规则：中途打点承载不打断叙事的互动（改数值、氛围、QTE，可以不连下游）；改变剧情走向的选择应拆分场景并插入交互节点。${GUIDE_NOTE}`,
  parameters: sceneAddress.extend(handleFields),
  execute: async ({ label, timestamp, loopDuration, loopVolume, ...address }, context) => {
    const scene = requireScene(context.getSnapshot(), address);
    const id = freeId(`${timeId('handle')}_${randomDigits(3)}`, scene.handles);
    // An empty label counts as missing and gets a number from the count of handles, so a scene
    // with two handles yields 3.
    const handle = {
      id,
      label: label || translate('canvas.new.handle', '打点 {n}', { n: scene.handles.length + 1 }),
      loopDuration,
      loopVolume,
    };
    const description = `在场景 ${scene.id} 添加时间轴交互打点`;
    commitNodeFields(context, scene, { handles: withHandleAt(scene, handle, timestamp) }, { description });
    return { handleId: id };
  },
});

export const updateTimelineHandle = defineStudioApi({
  id: 'interaction.updateTimelineHandle',
  category: 'interaction',
  access: 'mutation',
  writeClass: 'workspace',
  title: '更新时间轴打点配置',
  description: '修改已有打点的名称、秒位、循环切片时长或待机音量。场景的完播出口不能移动。',
  parameters: sceneAddress.extend({ handleId, ...handleFields, timestamp: handleFields.timestamp.optional() }),
  execute: async ({ handleId: id, label, timestamp, loopDuration, loopVolume, ...address }, context) => {
    const scene = requireScene(context.getSnapshot(), address);
    const before = scene.handles.find((handle) => handle.id === id);
    if (!before) throw new StudioApiError('HANDLE_NOT_FOUND', `未找到打点 ${id}`);
    // An empty label counts as not given, so the old name stays. The numbers get no such
    // treatment, because a `loopDuration` of 0 is a real value that turns the loop off.
    const changes = givenFields({ label: label || undefined, loopDuration, loopVolume });
    const handle = PloqHandleSchema.parse({ ...before, ...changes });
    // Sending back the present time isn't a move, so the end exit can still be renamed by a caller
    // that repeats all its fields.
    const isMoved = timestamp !== undefined && timestamp !== before.timestamp;
    if (isMoved) refuseEndExit(scene, id);
    // An unmoved handle is replaced in its slot, since `withHandleAt` would push it behind others
    // of the same time. `indexOf` works by identity, as `before` comes from this very array.
    const handles = isMoved
      ? withHandleAt(scene, handle, timestamp)
      : scene.handles.with(scene.handles.indexOf(before), handle);
    commitNodeFields(context, scene, { handles }, { description: `修改场景打点: ${id}` });
    return { success: true, handleId: id };
  },
});

export const removeTimelineHandle = defineStudioApi({
  id: 'interaction.removeTimelineHandle',
  category: 'interaction',
  access: 'mutation',
  writeClass: 'workspace',
  title: '删除时间轴交互打点',
  description: '删除打点，并自动断开从它出发的下游连线。场景的完播出口不能删除。',
  parameters: sceneAddress.extend({ handleId }),
  execute: async ({ chapterIndex, sceneId, handleId: id }, context) => {
    const scene = context.getSnapshot().chapters[chapterIndex]?.scenes.find((other) => other.id === sceneId);
    // A missing chapter, scene or handle gives a warning and no error, so a repeated removal does
    // no harm. The warning counts chapters from 1, while `chapterIndex` starts at 0.
    if (!scene?.handles.some((handle) => handle.id === id)) {
      return {
        success: true,
        warnings: [`未在章节 ${chapterIndex + 1} 的场景 ${sceneId} 找到打点 ${id}，未做任何修改`],
      };
    }
    refuseEndExit(scene, id);
    const handles = scene.handles.filter((handle) => handle.id !== id);
    commitNodeFields(context, scene, { handles }, { description: `删除场景打点: ${id}` });
    return { success: true };
  },
});
