/*
 * Shows the account's credit history a page at a time, with a search field and the current
 * balance. `useCreditRecords` holds the records, page, query and request state; the dialog draws
 * them and calls `load` with a page number for both paging and searching. The balance at the top
 * comes from the signed-in user, not from the records. Each record is turned into a coloured row
 * by `RecordRow`, using its kind and the sign of its amount.
 */
import clsx from 'clsx';
import { ChevronLeft, ChevronRight, RefreshCw, Search } from 'lucide-react';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { SearchField } from '#studio/components/inputs/SearchField.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { formatBalance } from '../amounts.ts';
import { useAuth } from '../session/context.ts';
import { type CreditEntryKind, creditEntryKind, type CreditRecord, formatCreditDelta } from './creditRecords.ts';
import { useCreditRecords } from './useCreditRecords.ts';

/** Lists every change of the account's credits. */
export function CreditsLedgerDialog({ open, onCancel }: { open: boolean; onCancel: () => void }) {
  // The inner component is mounted only while the dialog is open, so its hooks do not run before
  // that, and its own state starts afresh at the next opening.
  return open && <CreditsLedger onClose={onCancel} />;
}

function CreditsLedger({ onClose }: { onClose: () => void }) {
  const { t } = useLanguage();
  const { user } = useAuth();
  const { records, total, page, pages, query, setQuery, isLoading, error, load } = useCreditRecords();
  // An error takes the place of the list even if records are present. Loading replaces nothing:
  // while records are there they stay visible and the search button's icon spins, and the loading
  // text appears only when there are none. The body itself does not scroll, so the balance and the
  // search form stay in place above the scrolling list.
  return (
    <DialogWindow
      title={t('credits_ledger.title', '积分明细')}
      width={640}
      bodyScroll={false}
      onClose={onClose}
      footer={
        <>
          <span className="mr-auto text-muted tabular-nums">
            {t('credits_ledger.page_info', '第 {page} / {pages} 页 · 共 {total} 条', { page, pages, total })}
          </span>
          <StudioButton disabled={page <= 1} onClick={() => load(page - 1)}>
            <ChevronLeft />
            {t('credits_ledger.prev', '上一页')}
          </StudioButton>
          <StudioButton disabled={page >= pages} onClick={() => load(page + 1)}>
            {t('credits_ledger.next', '下一页')}
            <ChevronRight />
          </StudioButton>
        </>
      }
    >
      <p className="mb-3 text-base font-medium tabular-nums">
        {t('credits_ledger.balance', '当前可用：{credits} 积分', { credits: formatBalance(user?.credits ?? 0) })}
      </p>
      <form
        className="mb-3 flex gap-2"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          // A search starts at page 1, since the page now shown may not exist in the new result.
          load(1);
        }}
      >
        <SearchField
          className="flex-1"
          placeholder={t('credits_ledger.search_placeholder', '搜索原因 / 备注 / 业务类型 / 任务号')}
          value={query}
          onChange={setQuery}
        />
        <StudioButton type="submit">
          {isLoading ? <RefreshCw className="animate-spin" /> : <Search />}
          {t('credits_ledger.refresh', '查询')}
        </StudioButton>
      </form>
      <div className="min-h-0 flex-1 overflow-y-auto rounded-md border border-line">
        {error || records.length === 0 ? (
          <p className={clsx('p-8 text-center', error ? 'text-err' : 'text-muted')} role={error ? 'alert' : 'status'}>
            {error || (isLoading ? t('credits_ledger.loading', '加载中…') : t('credits_ledger.empty', '暂无积分记录'))}
          </p>
        ) : (
          <ul className="divide-y divide-line">
            {records.map((record) => (
              <RecordRow key={record.id} record={record} />
            ))}
          </ul>
        )}
      </div>
    </DialogWindow>
  );
}

/**
 * Badge text and colours by kind. The `Record` type makes a new kind a type error until it has an
 * entry here; the kind also forms the translation key, as in `credits_ledger.kind_refund`.
 */
const KINDS: Record<CreditEntryKind, { fallback: string; look: string }> = {
  consume: { fallback: '扣费', look: 'bg-err-soft text-err' },
  refund: { fallback: '退款', look: 'bg-accent-soft text-accent' },
  recharge: { fallback: '充值', look: 'bg-ok/12 text-ok' },
  adjust: { fallback: '调整', look: 'bg-hover text-muted' },
};

/**
 * The badge follows the kind, but the amount's colour follows its sign alone: below 0 it has the
 * error colour, and 0 or more the success colour.
 */
function RecordRow({ record }: { record: CreditRecord }) {
  const { t, lang } = useLanguage();
  // A missing `bizType` becomes an empty text, so that the kind can still be worked out and the
  // tooltip does not read "undefined".
  const { amountPoints, bizType = '', reason, remark, taskId, createdAt, balanceAfterCredits } = record;
  const kind = creditEntryKind(amountPoints, bizType);
  const { fallback, look } = KINDS[kind];
  // The time is written in the viewer's time zone and the chosen language. Filtering drops an
  // absent remark together with its separator.
  const meta = [new Date(createdAt).toLocaleString(lang), remark].filter(Boolean).join(' · ');
  return (
    <li className="flex items-center gap-3 px-3 py-2">
      <span className={clsx('w-17 flex-none rounded-sm py-0.5 text-center text-xs', look)}>
        {t(`credits_ledger.kind_${kind}`, fallback)}
      </span>
      <div className="min-w-0 flex-1">
        <p className="truncate" title={taskId ? `${bizType} · ${taskId}` : bizType}>
          {reason || bizType}
        </p>
        <p className="truncate text-xs text-muted" title={meta}>
          {meta}
        </p>
      </div>
      <div className="flex-none text-right tabular-nums">
        <p className={clsx('font-medium', amountPoints < 0 ? 'text-err' : 'text-ok')}>
          {formatCreditDelta(amountPoints)}
        </p>
        <p className="text-xs text-muted">
          {t('credits_ledger.balance_after', '余额 {credits}', { credits: formatBalance(balanceAfterCredits) })}
        </p>
      </div>
    </li>
  );
}
