/*
 * Turns a raw stored scene into a new record with the fields and names that the current format
 * expects. Defaults are filled in a fixed order, because later ones are derived from earlier ones:
 * the slugline from the label, the end handle from the length. Fields under older names are moved
 * to their current ones. Handles are either healed and sorted by time or, if there are none,
 * replaced by a single one for the end of the scene.
 */
import { normalizeEndingStages, normalizeEndingTheme } from '../ploq/ending.ts';
import { isPlainObject } from './schemaSalvage.ts';

/** Converts a stored scene of any version to the current format, ready to be parsed. */
export function normalizeSceneNode(raw: unknown): Record<string, unknown> {
  if (!isPlainObject(raw)) return {};
  // The copy is shallow: fields may be set and deleted here, but nested values belong to the
  // caller and have to be replaced, not changed.
  const scene = { ...raw };
  scene.unitId ||= '1';
  // A name that the author has cleared stays empty: viewers would see a placeholder in the star chart.
  scene.label ||= scene.title || (scene.label ?? '未命名场景');
  scene.slugline ||= scene.label;
  if (typeof scene.number !== 'string') scene.number = typeof scene.number === 'number' ? String(scene.number) : '1';
  // Length 0 means "as long as the video", which any other default could cut short.
  const usualLength = scene.videoAssetId ? 0 : 15;
  if (typeof scene.totalDuration !== 'number') {
    // A length of 0 is a number and therefore stays. Only a missing or mistyped length falls back
    // to `durationSeconds` and then to the usual length.
    scene.totalDuration = typeof scene.durationSeconds === 'number' ? scene.durationSeconds : usualLength;
  }
  if (typeof scene.videoVolume !== 'number') scene.videoVolume = 100;

  const { position } = scene;
  const hasPosition = isPlainObject(position) && typeof position.x === 'number' && typeof position.y === 'number';
  // The old `position` is deleted only when it has been taken over. If a `canvasPosition` exists
  // or the coordinates aren't numbers, it stays.
  if (!scene.canvasPosition && hasPosition) {
    scene.canvasPosition = { ...position };
    delete scene.position;
  }

  const { handles } = scene;
  scene.handles = Array.isArray(handles) && handles.length > 0 ? healHandles(handles) : [endHandle(scene, usualLength)];
  scene.coverScaleMode ||= 'cover';
  // Any other value is derived from the old `isEnding` flag, so this must happen before the flag
  // is deleted.
  if (scene.endingType !== 'victory' && scene.endingType !== 'failure') {
    scene.endingType = scene.isEnding === true ? 'victory' : 'failure';
  }
  delete scene.isEnding;

  if (isPlainObject(scene.endingStage)) {
    scene.endingStage = normalizeEndingStages(scene.endingStage);
  } else if (isPlainObject(scene.endingConfig)) {
    scene.endingStage = normalizeEndingStages(scene.endingConfig);
    delete scene.endingConfig;
  }
  if (scene.endingTheme) scene.endingTheme = normalizeEndingTheme(scene.endingTheme);
  return scene;
}

function healHandles(handles: unknown[]): unknown[] {
  const healed = handles.map((handle, index) => {
    if (!isPlainObject(handle)) return handle;
    const { id, label, loopDuration, loopVolume } = handle;
    // An empty string is a valid label and is kept. Without a label the id is used, and without an
    // id the place before sorting: the second handle becomes `handle_2` even if its timestamp puts
    // it first.
    return {
      ...handle,
      label: typeof label === 'string' ? label : typeof id === 'string' && id ? id : `handle_${index + 1}`,
      loopDuration: typeof loopDuration === 'number' ? loopDuration : 0,
      loopVolume: typeof loopVolume === 'number' ? loopVolume : 0,
    };
  });
  const timestamp = (handle: unknown) =>
    isPlainObject(handle) && typeof handle.timestamp === 'number' ? handle.timestamp : 0;
  // Handles without a numeric timestamp sort as 0, and equal times keep their order.
  return healed.toSorted((a, b) => timestamp(a) - timestamp(b));
}

function endHandle(scene: Record<string, unknown>, usualLength: number) {
  return {
    id: `h-end-${typeof scene.id === 'string' && scene.id ? scene.id : Date.now()}`,
    timestamp: scene.totalDuration || usualLength,
    label: '场景结束',
    loopDuration: 0,
    loopVolume: 0,
  };
}
