/*
 * Shows one billing key with its actions and, on demand, a funding form and the key's ledger.
 * Backend requests go through one shared `run`, so a single `busy` flag disables the row's action
 * buttons together and a rejected request becomes an error notice. The row keeps no copy of the
 * key: after a change it calls `onChanged` and shows what the parent then passes down. The parent
 * also decides whether the funding form is open, while the loaded ledger is the row's own state.
 */
import { type FormEvent, useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { joined, translate, useLanguage } from '#studio/i18n/language.tsx';
import { downloadBlob } from '#studio/platform/downloadBlob.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import {
  type BillingKey,
  type BillingKeyLedgerItem,
  directionLabel,
  fetchBillingKeyLedger,
  fundBillingKey,
  ledgerAsCsv,
  revokeBillingKey,
  setBillingKeyStatus,
} from './billingKeys.ts';
import { useAction } from './useAction.ts';

/**
 * The export asks for up to 200 entries, the list on screen for the default 50, so the file can
 * hold more than the row shows.
 */
const MAX_EXPORTED = 200;

interface BillingKeyRowProps {
  billingKey: BillingKey;
  /**
   * Set by the parent, which can thereby keep the form open in one row at a time.
   */
  isFunding: boolean;
  onFundingChange: (isFunding: boolean) => void;
  /**
   * Called after a successful funding, status change or revocation, not after reading the ledger.
   */
  onChanged: () => void;
}

function describe({ status, walletCredits, packages }: BillingKey): string {
  if (status === 'disabled') return translate('billing.disabled', '已停用：关联的线上包会降级为普通交互');
  if (status === 'revoked') return translate('billing.revoked', '已吊销：不可恢复');
  return translate('billing.active', '钱包余额 {credits} 积分 · 关联包：{packages}', {
    credits: walletCredits,
    packages: joined(packages ?? []) || translate('billing.no_packages', '无'),
  });
}

export function BillingKeyRow({ billingKey, isFunding, onFundingChange, onChanged }: BillingKeyRowProps) {
  const { t } = useLanguage();
  const { id, label, keyMasked, status } = billingKey;
  // Undefined until the ledger is first loaded; an empty array means that it was loaded and has no
  // entries.
  const [ledger, setLedger] = useState<BillingKeyLedgerItem[]>();
  const { busy, run } = useAction();
  // A revoked key cannot be funded, resumed or deleted, but its ledger can still be read and
  // exported.
  const isUsable = status !== 'revoked';

  // Being async matters here: the throw for a wrong amount becomes a rejection that `run` reports.
  // A plain throw would escape `run` and leave `busy` set.
  async function fund(credits: number): Promise<void> {
    // An emptied field arrives as 0, because Number('') is 0, and is refused here along with
    // negative and infinite amounts.
    if (!Number.isFinite(credits) || credits <= 0) throw new Error(t('billing.amount_wrong', '请输入大于 0 的积分数'));
    const { walletCredits } = await fundBillingKey(id, credits);
    notify('success', t('billing.funded', '划入成功，钱包余额 {credits} 积分', { credits: walletCredits }));
    // Reached only on success, so after a failure the form stays open with the typed amount.
    onFundingChange(false);
    onChanged();
  }

  async function toggle(): Promise<void> {
    // The target comes from the status last loaded, so the list must be loaded again before the
    // next toggle can go the other way.
    await setBillingKeyStatus(id, status === 'active' ? 'disabled' : 'active');
    onChanged();
  }

  async function exportLedger(): Promise<void> {
    const items = await fetchBillingKeyLedger(id, MAX_EXPORTED);
    // A key without a label gives the file its id as a name.
    downloadBlob(new Blob([ledgerAsCsv(items)], { type: 'text/csv;charset=utf-8' }), `billing-key-${label || id}.csv`);
    notify('success', t('billing.exported', '已导出 {count} 条流水', { count: items.length }));
  }

  async function revoke(): Promise<void> {
    const { refundedCredits } = await revokeBillingKey(id);
    notify('success', t('billing.revoke_done', '秘钥已吊销，退回 {credits} 积分', { credits: refundedCredits }));
    onChanged();
  }

  const confirmRevoke = () =>
    dialogRegistry.open('builtin.dialog.confirm', {
      message: t('billing.revoke_question', '确认删除秘钥「{name}」？', { name: label || keyMasked }),
      detail: t('billing.revoke_detail', '线上包会立即降级为普通交互，剩余余额将退回账户，且不可恢复。'),
      confirmLabel: t('common.delete', '删除'),
      danger: true,
      // The request starts only once the user confirms; until then `busy` stays false.
      onConfirm: () => run(revoke),
    });

  const button = (text: string, onClick: () => unknown, variant?: 'danger') => (
    <StudioButton size="compact" variant={variant} disabled={busy} onClick={onClick}>
      {text}
    </StudioButton>
  );
  const title = `${label || t('billing.unnamed', '未命名秘钥')} · ${keyMasked}`;
  return (
    <div role="group" aria-label={title}>
      <SettingsRow
        title={<span className="wrap-anywhere">{title}</span>}
        desc={describe(billingKey)}
        control={
          <div className="flex gap-1">
            {isUsable && button(t('billing.fund', '划入'), () => onFundingChange(true))}
            {isUsable &&
              button(status === 'active' ? t('billing.pause', '停用') : t('billing.resume', '恢复'), () => run(toggle))}
            {button(t('billing.ledger', '流水'), () => run(async () => setLedger(await fetchBillingKeyLedger(id))))}
            {button(t('billing.export', '导出'), () => run(exportLedger))}
            {isUsable && button(t('common.delete', '删除'), confirmRevoke, 'danger')}
          </div>
        }
      >
        {isFunding && isUsable && (
          <FundingForm
            busy={busy}
            onFund={(credits) => run(() => fund(credits))}
            onCancel={() => onFundingChange(false)}
          />
        )}
        {ledger && <Ledger items={ledger} />}
      </SettingsRow>
    </div>
  );
}

/**
 * Mounted anew whenever funding opens, so the amount starts at 100 again. With `noValidate` the
 * browser does not enforce `min`: 0.5 gets through to `fund`, whose own check decides.
 */
function FundingForm({
  busy,
  onFund,
  onCancel,
}: {
  busy: boolean;
  onFund: (credits: number) => void;
  onCancel: () => void;
}) {
  const { t } = useLanguage();
  // Kept as text so that the field can be empty or half typed; it becomes a number on submit.
  const [amount, setAmount] = useState('100');
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onFund(Number(amount));
  };
  return (
    <form noValidate className="flex gap-2" onSubmit={submit}>
      <input
        className="studio-input w-40"
        type="number"
        min={1}
        placeholder={t('billing.amount_hint', '划入积分数')}
        autoFocus
        value={amount}
        onChange={(event) => setAmount(event.target.value)}
      />
      <StudioButton type="submit" variant="primary" disabled={busy}>
        {t('billing.fund_confirm', '确认划入')}
      </StudioButton>
      <StudioButton onClick={onCancel}>{t('common.cancel', '取消')}</StudioButton>
    </form>
  );
}

/**
 * Times are cut from the text as received, with no conversion of the time zone: "T" becomes a
 * space, and the first 19 characters reach to the seconds. An entry without a remark shows its
 * `bizType` instead.
 */
function Ledger({ items }: { items: BillingKeyLedgerItem[] }) {
  const { t } = useLanguage();
  if (items.length === 0) return <p className="text-faint">{t('billing.ledger_empty', '暂无流水')}</p>;
  return (
    <ul className="flex flex-col gap-1 text-xs text-muted tabular-nums">
      {items.map((item) => (
        <li key={item.id} className="grid grid-cols-[128px_56px_88px_1fr] gap-2">
          <span>{item.createdAt.replace('T', ' ').slice(0, 19)}</span>
          <span>{directionLabel(item)}</span>
          <span className="text-text">{t('billing.credits', '{amount} 积分', { amount: item.amountCredits })}</span>
          <span className="truncate">{item.remark ?? item.bizType}</span>
        </li>
      ))}
    </ul>
  );
}
