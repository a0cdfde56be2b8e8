import { KeyRound } from 'lucide-react';
import { type BillingKey, fetchBillingKeys } from '#studio/auth/billing-keys/billingKeys.ts';
import { RowSelect } from '#studio/components/inputs/index.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { dialogRegistry } from '#studio/registries/index.ts';
import { Card, ErrorBox } from '../sections.tsx';
import { useAnswer } from '#studio/components/useAnswer.ts';

const optionOf = ({ id, label, keyMasked, walletCredits, status }: BillingKey) => ({
  value: id,
  label: `${label || '未命名秘钥'} · ${keyMasked} · ${walletCredits} 积分${status === 'disabled' ? '（已停用）' : ''}`,
});

interface BillingKeySelectorProps {
  value: string | undefined;
  onChange: (keyId: string | undefined) => void;
}

export function BillingKeySelector({ value, onChange }: BillingKeySelectorProps) {
  const { value: listed, error, askAgain } = useAnswer(fetchBillingKeys);
  const keys = (listed ?? []).filter(({ status }) => status !== 'revoked');
  const isDisabled = keys.some(({ id, status }) => id === value && status === 'disabled');
  const manage = () =>
    dialogRegistry.open('builtin.dialog.accountCenter', { initialSection: 'billing-keys', onCancel: askAgain });
  return (
    <Card icon={<KeyRound />} title="计费秘钥（可选）">
      <p className="packaging-note">
        独立包使用官方大模型语音时，按这把秘钥扣作者的秘钥钱包余额。
        不选也能打包，只是该包的大模型语音会降级为普通选项。
      </p>
      <div className="flex gap-2">
        <RowSelect<string | undefined>
          ariaLabel="计费秘钥"
          disabled={!listed && !error}
          value={value}
          placeholder={value}
          options={[{ value: undefined, label: '不使用（语音降级为普通交互）' }, ...keys.map(optionOf)]}
          onChange={onChange}
        />
        <StudioButton size="compact" onClick={manage}>
          管理秘钥
        </StudioButton>
      </div>
      <ErrorBox text={isDisabled ? '该秘钥已停用，打包后的大模型语音不可用。' : error} />
    </Card>
  );
}
