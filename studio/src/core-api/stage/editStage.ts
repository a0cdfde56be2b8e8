/** Finds the stage that an operation names, and changes it. */
import { z } from 'zod';
import { resolveStageBaseBoxes, withWorkOrientation } from '#core';
import {
  EndingTypeSchema,
  type PloqInteraction,
  type PloqSnapshot,
  type StageEntity,
  type UniversalStageData,
} from '#schema';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { type StickerPatch, themeLayoutOfStage, updateStageEntity } from '#studio/state/stages/stickers.ts';
import { unofferedWarnings } from '../graph/unofferedExits.ts';
import { resolveTargetStage } from './targets.ts';

export const targetSchema = z.object({
  chapterIndex: z.number().optional().describe('章节序号（从 0 起）；省略为第 1 章，而不是当前章节'),
  targetType: z.literal('loading').optional().describe('传 loading 指作品的开始画面，此时忽略章节与节点'),
  nodeId: z.string().default('loading').describe('交互节点或场景节点的 ID；开始画面不需要'),
  endingSlot: EndingTypeSchema.optional().describe('场景节点必填：结局结算卡的槽位。场景没有播放期舞台'),
});
export type Target = z.output<typeof targetSchema>;

/** What an operation answers. */
interface Answer {
  warnings?: string[];
  [field: string]: unknown;
}

type Change<Result extends Answer> = (stage: UniversalStageData, draft: PloqSnapshot) => Result;

/**
 * Changes a stage in one undo step. Creates the stage first if the work doesn't store it yet. The answer warns of exits
 * that the change has left without a sticker.
 */
export function editOrCreateStage<Result extends Answer>(
  target: Target,
  context: StudioExecutionContext,
  description: string,
  change: Change<Result>,
): Result {
  let result!: Result;
  const known = unofferedIn(context.getSnapshot(), target);
  context.commitSnapshotPatch(
    (draft) => {
      const stage = resolveTargetStage(draft, target, true)!;
      // Players show the loading screen as it is stored, so a new frame would resize its texts.
      if (target.targetType !== 'loading')
        Object.assign(
          stage,
          withWorkOrientation(stage, draft.main.meta.screenOrientation, !interactionOf(draft, target)),
        );
      result = change(stage, draft);
    },
    { description },
  );
  const unoffered = unofferedIn(context.getSnapshot(), target).filter((warning) => !known.includes(warning));
  return unoffered.length > 0 ? { ...result, warnings: [...(result.warnings ?? []), ...unoffered] } : result;
}

function unofferedIn(work: PloqSnapshot, target: Target): string[] {
  const interaction = interactionOf(work, target);
  return interaction ? unofferedWarnings(work, interaction) : [];
}

export function editStage<Result extends Answer>(
  target: Target,
  context: StudioExecutionContext,
  description: string,
  change: Change<Result>,
): Result {
  const stage = resolveTargetStage(context.getSnapshot(), target);
  if (!stage) throw new StudioApiError('STAGE_NOT_FOUND', '节点未配置交互舞台');
  return editOrCreateStage(target, context, description, change);
}

export function requireEntity(stage: UniversalStageData, entityId: string, advice = ''): StageEntity {
  const entity = stage.entities.find(({ id }) => id === entityId);
  if (!entity) throw new StudioApiError('ENTITY_NOT_FOUND', `未找到贴片实体 ${entityId}${advice}`);
  return entity;
}

/** The sticker as the stage editor would leave it after the same patch. */
export function patchedEntity(
  work: PloqSnapshot,
  target: Target,
  stage: UniversalStageData,
  id: string,
  patch: StickerPatch,
) {
  const setting = { boxes: resolveStageBaseBoxes(stage), themeLayout: themeLayoutOfStage(work, target.targetType) };
  return requireEntity(updateStageEntity(stage, id, patch, setting), id);
}

export function replaceEntity(stage: UniversalStageData, old: StageEntity, entity: StageEntity): void {
  stage.entities = stage.entities.with(stage.entities.indexOf(old), entity);
}

/** Finds the interaction that has the stage; undefined for the loading screen and the endings of scenes. */
export function interactionOf(work: PloqSnapshot, target: Target): PloqInteraction | undefined {
  if (target.targetType === 'loading') return undefined;
  return work.chapters[target.chapterIndex ?? 0]?.interactions.find(({ id }) => id === target.nodeId);
}

export const invalidArgument = (message: string): StudioApiError => new StudioApiError('INVALID_ARGUMENT', message);
