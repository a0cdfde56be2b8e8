import { type FormEvent, useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { downloadBlob } from '#studio/platform/downloadBlob.ts';
import { dialogRegistry } from '#studio/registries/index.ts';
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

const MAX_EXPORTED = 200;

interface BillingKeyRowProps {
  billingKey: BillingKey;
  isFunding: boolean;
  onFundingChange: (isFunding: boolean) => void;
  onChanged: () => void;
}

function describe({ status, walletCredits, packages }: BillingKey): string {
  if (status === 'disabled') return '已停用：关联的线上包会降级为普通交互';
  if (status === 'revoked') return '已吊销：不可恢复';
  return `钱包余额 ${walletCredits} 积分 · 关联包：${packages?.join('、') || '无'}`;
}

export function BillingKeyRow({ billingKey, isFunding, onFundingChange, onChanged }: BillingKeyRowProps) {
  const { id, label, keyMasked, status } = billingKey;
  const [ledger, setLedger] = useState<BillingKeyLedgerItem[]>();
  const { busy, run } = useAction();
  const isUsable = status !== 'revoked';

  async function fund(credits: number): Promise<void> {
    if (!Number.isFinite(credits) || credits <= 0) throw new Error('请输入大于 0 的积分数');
    const { walletCredits } = await fundBillingKey(id, credits);
    notify('success', `划入成功，钱包余额 ${walletCredits} 积分`);
    onFundingChange(false);
    onChanged();
  }

  async function toggle(): Promise<void> {
    await setBillingKeyStatus(id, status === 'active' ? 'disabled' : 'active');
    onChanged();
  }

  async function exportLedger(): Promise<void> {
    const items = await fetchBillingKeyLedger(id, MAX_EXPORTED);
    downloadBlob(new Blob([ledgerAsCsv(items)], { type: 'text/csv;charset=utf-8' }), `billing-key-${label || id}.csv`);
    notify('success', `已导出 ${items.length} 条流水`);
  }

  async function revoke(): Promise<void> {
    const { refundedCredits } = await revokeBillingKey(id);
    notify('success', `秘钥已吊销，退回 ${refundedCredits} 积分`);
    onChanged();
  }

  const confirmRevoke = () =>
    dialogRegistry.open('builtin.dialog.confirm', {
      message: `确认删除秘钥「${label || keyMasked}」？`,
      detail: '线上包会立即降级为普通交互，剩余余额将退回账户，且不可恢复。',
      confirmLabel: '删除',
      danger: true,
      onConfirm: () => run(revoke),
    });

  const button = (text: string, onClick: () => unknown, variant?: 'danger') => (
    <StudioButton size="compact" variant={variant} disabled={busy} onClick={onClick}>
      {text}
    </StudioButton>
  );
  const title = `${label || '未命名秘钥'} · ${keyMasked}`;
  return (
    <div role="group" aria-label={title}>
      <SettingsRow
        title={<span className="wrap-anywhere">{title}</span>}
        desc={describe(billingKey)}
        control={
          <div className="flex gap-1">
            {isUsable && button('划入', () => onFundingChange(true))}
            {isUsable && button(status === 'active' ? '停用' : '恢复', () => run(toggle))}
            {button('流水', () => run(async () => setLedger(await fetchBillingKeyLedger(id))))}
            {button('导出', () => run(exportLedger))}
            {isUsable && button('删除', confirmRevoke, 'danger')}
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

function FundingForm({
  busy,
  onFund,
  onCancel,
}: {
  busy: boolean;
  onFund: (credits: number) => void;
  onCancel: () => void;
}) {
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
        placeholder="划入积分数"
        autoFocus
        value={amount}
        onChange={(event) => setAmount(event.target.value)}
      />
      <StudioButton type="submit" variant="primary" disabled={busy}>
        确认划入
      </StudioButton>
      <StudioButton onClick={onCancel}>取消</StudioButton>
    </form>
  );
}

function Ledger({ items }: { items: BillingKeyLedgerItem[] }) {
  if (items.length === 0) return <p className="text-faint">暂无流水</p>;
  return (
    <ul className="flex flex-col gap-1 text-xs text-muted tabular-nums">
      {items.map((item) => (
        <li key={item.id} className="grid grid-cols-[128px_36px_88px_1fr] gap-2">
          <span>{item.createdAt.replace('T', ' ').slice(0, 19)}</span>
          <span>{directionLabel(item)}</span>
          <span className="text-text">{item.amountCredits} 积分</span>
          <span className="truncate">{item.remark ?? item.bizType}</span>
        </li>
      ))}
    </ul>
  );
}
