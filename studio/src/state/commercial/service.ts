/** Reads and writes a work's unlock rules, for the editors and the tool operations alike. */
import {
  commercialTargetKey,
  normalizeInteractionExits,
  type PloqCommercial,
  PloqCommercialDefaultsSchema,
  type PloqCommercialPoint,
  type PloqCommercialPolicy,
  PloqCommercialPolicySchema,
  PloqCommercialSchema,
  type PloqCommercialTarget,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import type { StudioExecutionContext } from '../operations/executionContext.ts';
import { StudioApiError } from '../operations/studioApi.ts';
import { isAdvancedCommercialPoint, newCommercialPoint, reconcileCommercialDraft } from './rules.ts';

export type CommercialDefaults = NonNullable<PloqCommercial['defaults']>;

/** Names an exit by both ids, or a chapter's entry without them. Without an index, the active chapter is meant. */
export interface CommercialTargetParams {
  chapterIndex?: number | undefined;
  interactionId?: string | undefined;
  exitId?: string | undefined;
}

export interface CommercialRuleParams extends CommercialTargetParams {
  policy: PloqCommercialPolicy;
  /**
   * When left out, an existing rule keeps its own list and a new one gets the list from
   * newCommercialPoint.
   */
  overridableFields?: PloqCommercialPoint['overridableFields'] | undefined;
}

/**
 * Naming just these three members lets a small object serve as the context, as the tests do.
 */
type Context = Pick<StudioExecutionContext, 'getSnapshot' | 'commitSnapshotPatch' | 'getActiveChapterIndex'>;

/**
 * Turns the ids into a target and takes the label from the chapter's title or the exit's name. It
 * throws before anything is committed, so a refused target leaves the work as it was.
 */
function resolveTarget(
  { chapterIndex, interactionId, exitId }: CommercialTargetParams,
  context: Context,
): { target: PloqCommercialTarget; label: string } {
  // Index 0 is a real choice, which is why the fallback to the active chapter applies to a missing
  // index alone.
  const chapter = context.getSnapshot().chapters[chapterIndex ?? context.getActiveChapterIndex()];
  if (!chapter) throw new StudioApiError('CHAPTER_NOT_FOUND', translate('commercial.chapter_no_longer', '章节不存在'));
  const chapterUnitId = chapter.unitId;
  if (!interactionId && !exitId) return { target: { kind: 'enterChapter', chapterUnitId }, label: chapter.title };
  if (!interactionId || !exitId) throw new StudioApiError('INVALID_ARGUMENT', '交互与出口必须一起指定');

  const interaction = chapter.interactions.find(({ id }) => id === interactionId);
  // Reconciling looks for exits in the same normalized list, so a rule accepted here is not
  // dropped by the next edit.
  const exit = normalizeInteractionExits(interaction).find(({ id }) => id === exitId);
  if (!exit)
    throw new StudioApiError(
      'EXIT_NOT_FOUND',
      translate('commercial.exit_no_longer', '交互逻辑出口不存在（不是贴片实体）'),
    );
  return { target: { kind: 'selectExit', chapterUnitId, interactionId, exitId }, label: exit.name };
}

export function findCommercialPoint(
  commercial: PloqCommercial | undefined,
  target: PloqCommercialTarget,
): PloqCommercialPoint | undefined {
  // Targets are separate objects even when they mean the same place, so they are compared by key.
  const key = commercialTargetKey(target);
  return commercial?.points.find((point) => commercialTargetKey(point.target) === key);
}

export const CommercialService = {
  getConfiguration: (context: Context): PloqCommercial | null => context.getSnapshot().main.commercial ?? null,

  setDefaults(input: CommercialDefaults, context: Context): { defaults: CommercialDefaults } {
    // Parsing comes before the commit, so invalid defaults throw while the work is still
    // untouched.
    const defaults = PloqCommercialDefaultsSchema.parse(input);
    context.commitSnapshotPatch(
      (draft) => {
        draft.main.commercial = { points: draft.main.commercial?.points ?? [], defaults };
        // The new defaults must already be in the draft, since chapters without an entry rule get
        // one only when defaults exist.
        reconcileCommercialDraft(draft);
        // This call serves as a check that throws; its result is not used.
        PloqCommercialSchema.parse(draft.main.commercial);
      },
      { description: '设置作品默认访问与解锁' },
    );
    return { defaults };
  },

  /**
   * Sets the rule of a chapter's entry or an exit. An existing point keeps its ids, since viewers may have paid for it.
   */
  setTargetRule(params: CommercialRuleParams, context: Context): { point: PloqCommercialPoint } {
    const { target, label } = resolveTarget(params, context);
    const snapshot = context.getSnapshot();
    const existing = findCommercialPoint(snapshot.main.commercial, target);
    // This must come before the write, which would change the policy of an unlock that expires or
    // is shared.
    if (isAdvancedCommercialPoint(snapshot, existing)) {
      const message = translate(
        'commercial.rules_more_elaborate',
        '已有非永久或共享权益策略，请通过高级策略工作流维护；简化编辑不会重置它',
      );
      throw new StudioApiError('ADVANCED_COMMERCIAL_POLICY', message);
    }
    // An existing rule also keeps its label and scope, because only the policy and the overridable
    // fields are replaced below.
    const base = existing ?? newCommercialPoint(target, label);
    const point = {
      ...base,
      policy: PloqCommercialPolicySchema.parse(params.policy),
      overridableFields: params.overridableFields ?? base.overridableFields,
    };
    context.commitSnapshotPatch(
      ({ main }) => {
        // Taking the rule out by id and appending it avoids a duplicate. Writing A again in the
        // list A, B gives B, A, and a new rule simply goes last.
        const others = main.commercial?.points.filter(({ pointId }) => pointId !== point.pointId) ?? [];
        main.commercial = PloqCommercialSchema.parse({ ...main.commercial, points: [...others, point] });
      },
      { description: `设置访问规则：${label}`, chapterUnitId: target.chapterUnitId },
    );
    return { point };
  },
};
