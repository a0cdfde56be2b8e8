/** Edits the unlock rule of a chapter or an exit. */
import { Popover } from '@base-ui/react/popover';
import { Lock } from 'lucide-react';
import { useState } from 'react';
import type { PloqCommercialPoint, PloqCommercialPolicy, PloqCommercialTarget, PloqSnapshot } from '#schema';
import { resolvePopupZIndex, useOpenPopupFlag } from '#studio/components/dropdown/popupLayer.ts';
import { ErrorLine } from '#studio/components/inspector/PropertyRow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { popupHost, useWindowDocument } from '#studio/components/windowDocument.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { isAdvancedCommercialPoint } from '#studio/state/commercial/rules.ts';
import { CommercialService, findCommercialPoint } from '#studio/state/commercial/service.ts';
import { commercialModeLabel, commercialPolicySummary } from '#studio/state/commercial/summaries.ts';
import { useWork } from '#studio/state/document/openWork.ts';
import { CommercialPolicyFields } from './PolicyFields.tsx';
import { useRuleWriter } from './useRuleWriter.ts';

/**
 * Stands in for the policy of a chapter that has no commercial point of its own.
 */
const INHERIT = { mode: 'inherit' } as const;

/**
 * Collects what both controls need to show a rule: the point itself, whether it counts as
 * advanced, and the work's default policy. `findPoint` is what differs between a chapter and an
 * exit. It runs inside the selectors, so the result follows changes to the work.
 */
function useRule(findPoint: (work: PloqSnapshot) => PloqCommercialPoint | undefined) {
  return {
    point: useWork(findPoint),
    isAdvanced: useWork((work) => isAdvancedCommercialPoint(work, findPoint(work))) ?? false,
    workPolicy: useWork(({ main }) => main.commercial?.defaults?.policy),
  };
}

/**
 * Finds the rule for entering a chapter. The lookup goes by the chapter's unit id and not its
 * position, so a rule stays with its chapter when the order changes.
 */
function entryPoint({ main, chapters }: PloqSnapshot, chapterIndex: number): PloqCommercialPoint | undefined {
  const chapterUnitId = chapters[chapterIndex]?.unitId ?? '';
  return findCommercialPoint(main.commercial, { kind: 'enterChapter', chapterUnitId });
}

/** Edits the unlock rule of a chapter. Each change is written at once, as an undo step of its own. */
export function ChapterAccessControl({ chapterIndex }: { chapterIndex: number }) {
  const { t } = useLanguage();
  // An advanced point shows a read-only note in place of the fields, so this form offers no way to
  // overwrite it.
  const { point, isAdvanced, workPolicy } = useRule((work) => entryPoint(work, chapterIndex));
  const { error, write } = useRuleWriter();
  // What the fields display. The edit itself starts from the policy that `save` looks up again.
  const policy = point?.policy ?? INHERIT;
  // Receives the edit as a function and applies it inside the write. If the service throws,
  // `write` catches the failure and the message appears below the fields.
  const save = (change: (latest: PloqCommercialPolicy) => PloqCommercialPolicy) =>
    write((context) => {
      // Reads the snapshot at the time of writing, not the `policy` of this render. If the ad
      // method was ticked just before a price of 25 arrives, the price is added to the policy with
      // the ad method, where the rendered one would drop it.
      const latest = entryPoint(context.getSnapshot(), chapterIndex)?.policy ?? INHERIT;
      CommercialService.setTargetRule({ chapterIndex, policy: change(latest) }, context);
    });
  return (
    <section className="commercial-form" aria-label={t('commercial.chapter_section', '章节访问与解锁')}>
      <h3>
        <Lock /> {t('commercial.chapter_title', '访问与解锁')}
      </h3>
      {point && isAdvanced ? (
        <AdvancedNote point={point} />
      ) : (
        <>
          <CommercialPolicyFields subject="chapter" policy={policy} onChange={save} />
          {!workPolicy && policy.mode === 'inherit' && (
            <p className="prop-status">
              {t('commercial.no_defaults_chapter', '作品尚未声明默认策略，当前保留旧后台规则。')}
            </p>
          )}
        </>
      )}
      <ErrorLine text={error} />
    </section>
  );
}

/**
 * An exit is identified by both ids together: `isExit` accepts a target only if the interaction
 * and the exit match.
 */
interface Exit {
  interactionId: string;
  exitId: string;
}

/**
 * The check of `kind` has to come first. It narrows the target to the variant that has
 * `interactionId` and `exitId`.
 */
const isExit = (target: PloqCommercialTarget, { interactionId, exitId }: Exit) =>
  target.kind === 'selectExit' && target.interactionId === interactionId && target.exitId === exitId;

/**
 * A button that states the stored rule of an exit and opens a popover to edit it. The button
 * follows the work, while edits in the popover stay in the editor's own state, so the label
 * changes only after saving.
 */
export function CommercialExitControl(exit: Exit) {
  // Shadows the global `document` on purpose of the portal below: the popover's host is taken from
  // the document of the window that this control is shown in.
  const { document } = useWindowDocument();
  // Work without any commercial data ends the optional chain with undefined, the same result as an
  // exit without a point.
  const rule = useRule(({ main }) => main.commercial?.points.find(({ target }) => isExit(target, exit)));
  const [isOpen, setOpen] = useState(false);
  useOpenPopupFlag(isOpen);
  const policy = rule.point?.policy;
  const { t } = useLanguage();
  const summary = { policy: commercialPolicySummary(policy) };
  return (
    <div role="region" aria-label={t('commercial.exit_title', '分支付费配置')} className="contents">
      <Popover.Root open={isOpen} onOpenChange={setOpen}>
        <Popover.Trigger
          render={<StudioButton variant="ghost" size="compact" />}
          title={
            rule.isAdvanced
              ? t('commercial.advanced_tip', '高级策略 · 付费配置：{policy}', summary)
              : t('commercial.exit_tip', '付费配置：{policy}', summary)
          }
        >
          <Lock />
          {t('commercial.exit_button', '付费配置（{mode}）', { mode: commercialModeLabel(policy) })}
        </Popover.Trigger>
        <Popover.Portal container={popupHost(document)}>
          <Popover.Positioner sideOffset={4} align="end" collisionPadding={8} style={{ zIndex: resolvePopupZIndex() }}>
            <Popover.Popup
              className="popover-panel commercial-form is-popover"
              aria-label={t('commercial.exit_edit', '编辑分支付费配置')}
            >
              <CommercialExitEditor {...rule} exit={exit} close={() => setOpen(false)} />
            </Popover.Popup>
          </Popover.Positioner>
        </Popover.Portal>
      </Popover.Root>
    </div>
  );
}

/**
 * Extends the result of `useRule`, which the popover spreads into the editor. A field added to
 * that hook becomes a prop here without further changes.
 */
interface CommercialExitEditorProps extends ReturnType<typeof useRule> {
  exit: Exit;
  close: () => void;
}

/**
 * Edits a draft and writes it only on save, unlike the chapter control, which writes each change
 * at once. An advanced point gets its summary and a note in place of the fields and buttons.
 */
function CommercialExitEditor({ exit, point, isAdvanced, workPolicy, close }: CommercialExitEditorProps) {
  const { t } = useLanguage();
  // The stored policy is read only when the editor mounts, so later changes to the work don't
  // replace the draft. An exit without a point starts as free, whereas a chapter without one
  // counts as inheriting.
  const [policy, setPolicy] = useState<PloqCommercialPolicy>(point?.policy ?? { mode: 'free' });
  const { error, write } = useRuleWriter();
  // An exit knows its interaction but not its chapter, so the chapter is searched for by
  // interaction id. This happens on the snapshot at the time of writing, because chapters may have
  // moved since the popover was opened.
  const save = () => {
    const isSaved = write((context) => {
      const chapterIndex = context
        .getSnapshot()
        .chapters.findIndex(({ interactions }) => interactions.some(({ id }) => id === exit.interactionId));
      CommercialService.setTargetRule({ ...exit, chapterIndex, policy }, context);
    });
    // A failed write leaves the popover open, with the draft intact and the message below it.
    if (isSaved) close();
  };
  return (
    <>
      <h3>{t('commercial.exit_title', '分支付费配置')}</h3>
      {point && isAdvanced ? (
        <>
          <p>{commercialPolicySummary(point.policy)}</p>
          <AdvancedNote point={point} />
        </>
      ) : (
        <>
          <p className="prop-status">
            {t('commercial.exit_hint', '仅设置此分支是否额外收费，不影响作品或章节的访问限制。')}
          </p>
          <CommercialPolicyFields subject="exit" policy={policy} onChange={setPolicy} />
          {policy.mode === 'free' && <p className="prop-status">{t('commercial.exit_free', '此分支不额外收费。')}</p>}
          {policy.mode === 'inherit' && (
            <p className="prop-status">
              {workPolicy
                ? t('commercial.exit_inherits', '继承自作品付费配置：{policy}。', {
                    policy: commercialPolicySummary(workPolicy),
                  })
                : t('commercial.no_defaults_exit', '作品尚未设置付费配置，沿用后台现有规则，不代表免费。')}
            </p>
          )}
          <footer>
            <StudioButton size="compact" onClick={close}>
              {t('common.cancel', '取消')}
            </StudioButton>
            <StudioButton size="compact" variant="primary" onClick={save}>
              {t('commercial.save_exit', '保存配置')}
            </StudioButton>
          </footer>
        </>
      )}
      <ErrorLine text={error} />
    </>
  );
}

/**
 * Replaces the editable fields for an advanced point and says that it is read-only here.
 */
function AdvancedNote({ point }: { point: PloqCommercialPoint }) {
  const { t } = useLanguage();
  // The scope alone decides the wording: `permanent` is described as a shared unlock, and any
  // other scope as one that isn't permanent.
  const kind =
    point.scope === 'permanent' ? t('commercial.shared', '共享解锁权益') : t('commercial.expiring', '非永久权益');
  return (
    <p className="prop-note">
      {t('commercial.advanced_note', '高级已有策略：{kind}。保留原声明，此处只读，请使用高级策略工作流维护。', {
        kind,
      })}
    </p>
  );
}
