/*
 * Lets the author set the access rule and the number of free chapters that apply to the whole
 * work. Changes collect in a local draft that covers the stored defaults on screen; saving passes
 * the draft to the commercial service through the rule writer, and cancelling drops it. A work
 * without stored defaults shows a notice and a button that starts a draft instead of the fields.
 */
import { Lock } from 'lucide-react';
import { useState } from 'react';
import { ErrorLine } from '#studio/components/inspector/PropertyRow.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { type CommercialDefaults, CommercialService } from '#studio/state/commercial/service.ts';
import { useWork } from '#studio/state/document/openWork.ts';
import { CommercialPolicyFields, CountRow, defaultUnlockPolicy } from './PolicyFields.tsx';
import { useRuleWriter } from './useRuleWriter.ts';

/** Edits the work's default unlock rule. Nothing is written until the author saves. */
export function CommercialWorkSettings() {
  const { t } = useLanguage();
  const title = t('commercial.work_title', '作品默认访问与解锁');
  const stored = useWork(({ main }) => main.commercial?.defaults);
  // Undefined means that there are no unsaved changes: the stored values are shown, the save
  // button is disabled and the cancel button is hidden.
  const [draft, setDraft] = useState<CommercialDefaults>();
  const { error, clearError, write } = useRuleWriter();
  // Also the base of the first change, because the draft updaters fall back to it while the draft
  // is undefined. If 3 free chapters are stored and the author enters 5, the draft is the stored
  // rule with 5, and the work keeps 3 until saving.
  const shown = draft ?? stored;
  // The draft is cleared only after a successful write. If the write fails, the entries stay on
  // screen beside the error.
  const save = () => {
    if (draft && write((context) => CommercialService.setDefaults(draft, context))) setDraft(undefined);
  };
  // Clears the error too, since it belonged to the draft that is dropped here.
  const cancel = () => {
    setDraft(undefined);
    clearError();
  };
  return (
    <section className="commercial-form" aria-label={title}>
      <h3>
        <Lock /> {title}
      </h3>
      {shown ? (
        <>
          <CommercialPolicyFields
            subject="work"
            policy={shown.policy}
            onChange={(change) => setDraft((latest = shown) => ({ ...latest, policy: change(latest.policy) }))}
          />
          <CountRow
            label={t('commercial.free_chapters', '前 N 章免费')}
            value={shown.freeChapterCount}
            onChange={(freeChapterCount) => setDraft((latest = shown) => ({ ...latest, freeChapterCount }))}
          />
          <p className="prop-status">
            {t(
              'commercial.free_chapters_hint',
              '按章节当前顺序计算，仅影响跟随作品的章节入口；单章例外和交互出口不会被前 N 章免费覆盖。出口级规则在对应分支明确配置，不会自动给未配置出口或贴片加锁。',
            )}
          </p>
          <footer>
            {draft && (
              <StudioButton size="compact" onClick={cancel}>
                {t('common.cancel', '取消')}
              </StudioButton>
            )}
            <StudioButton size="compact" variant="primary" disabled={!draft} onClick={save}>
              {t('commercial.save_defaults', '保存默认设置')}
            </StudioButton>
          </footer>
        </>
      ) : (
        <>
          <p className="prop-status">
            {t(
              'commercial.undeclared',
              '尚未配置：保留原有后台访问与收费规则，不等于全部免费。明确保存新配置后才启用作品默认策略。',
            )}
          </p>
          <StudioButton onClick={() => setDraft({ policy: defaultUnlockPolicy(), freeChapterCount: 0 })}>
            {t('commercial.declare', '配置访问与解锁')}
          </StudioButton>
        </>
      )}
      <ErrorLine text={error} />
    </section>
  );
}
