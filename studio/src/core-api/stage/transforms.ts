import {
  computeStageEntityGeometry,
  resolveEntityTargetBox,
  resolveStageBaseBoxes,
  setStageEntityResponsiveSizing,
} from '#core';
import type { StageEntity, StageTransform, UniversalStageData } from '#schema';
import { givenFields } from '../givenFields.ts';
import type { TransformPatch } from './entitySchemas.ts';

/** Applies a patch to a sticker's transform. If its size is fixed in pixels, a new `w` or `h` changes these too. */
export function patchStageEntityTransform(
  stage: UniversalStageData,
  entity: StageEntity,
  patch: TransformPatch,
): StageTransform {
  if (entity.type === 'canvas') return { ...entity.transform, ...givenFields(patch) };
  const { lockAspectRatio, fixedSize, ...place } = givenFields(patch);
  const box = resolveEntityTargetBox(entity, resolveStageBaseBoxes(stage), stage.entities);
  let transform = { ...entity.transform, ...place };
  if (lockAspectRatio !== undefined) {
    const sized = setStageEntityResponsiveSizing({ ...entity, transform }, lockAspectRatio, box);
    transform = { ...sized.transform, ...place };
  }
  if (transform.lockAspectRatio) return transform;
  if (fixedSize || !transform.fixedSize) return { ...transform, ...givenFields({ fixedSize }) };
  const asShares = { ...entity, transform: { ...transform, lockAspectRatio: true } };
  const { pixelW, pixelH } = computeStageEntityGeometry(asShares, box);
  const { width, height } = transform.fixedSize;
  return { ...transform, fixedSize: { width: 'w' in place ? pixelW : width, height: 'h' in place ? pixelH : height } };
}

/** Warns when a patch fixes a size in pixels: a model that unlocks the ratio may expect the sticker to keep scaling. */
export function fixedSizeCaptureWarning(given: TransformPatch | undefined, { transform }: StageEntity): string[] {
  if (given?.lockAspectRatio !== false || !transform.fixedSize) return [];
  const size = `${Math.round(transform.fixedSize.width)}×${Math.round(transform.fixedSize.height)}`;
  return [
    `lockAspectRatio:false 已捕获固定像素尺寸 ${size}（不随舞台缩放）；比例布局请传 lockAspectRatio:true 转回 w/h 比例`,
  ];
}
