/*
 * Lets the author pick the billing key whose id goes into the packaging config, or none. The keys
 * are fetched when the card is used, revoked ones are dropped, and the rest become options. The
 * caller holds the chosen id. Closing the account center asks for the list again, so changes made
 * there show up here.
 */
import { KeyRound } from 'lucide-react';
import { type BillingKey, fetchBillingKeys } from '#studio/auth/billing-keys/billingKeys.ts';
import { Banner } from '#studio/components/Banner.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useAnswer } from '#studio/components/useAnswer.ts';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { Card } from '../sections.tsx';

/**
 * With the default texts, a disabled key labelled 'Main', masked as 'ab**' and holding 50 credits
 * reads 'Main · ab** · 50 积分（已停用）'.
 */
const optionOf = (t: TranslateFn, { id, label, keyMasked: key, walletCredits: credits, status }: BillingKey) => {
  const name = label || t('packaging.billing.unnamed', '未命名秘钥');
  const disabled = status === 'disabled' ? t('packaging.billing.disabled', '（已停用）') : '';
  return {
    value: id,
    label: t('packaging.billing.option', '{name} · {key} · {credits} 积分', { name, key, credits }) + disabled,
  };
};

interface BillingKeySelectorProps {
  value: string | undefined;
  onChange: (keyId: string | undefined) => void;
}

export function BillingKeySelector({ value, onChange }: BillingKeySelectorProps) {
  const { t } = useLanguage();
  const text = (key: string) => t(`packaging.billing.${key}`);
  const { value: listed, error, askAgain } = useAnswer(fetchBillingKeys);
  const keys = (listed ?? []).filter(({ status }) => status !== 'revoked');
  // Disabled keys stay in the list, so one that was chosen earlier can still be recognized and
  // explained.
  const isDisabled = keys.some(({ id, status }) => id === value && status === 'disabled');
  // The note on a disabled key goes before a loading error and has no retry button. A loading
  // error on its own can be retried.
  const problem = isDisabled ? text('disabled_note') : error;
  const manage = () =>
    dialogRegistry.open('builtin.dialog.accountCenter', { initialSection: 'billing-keys', onCancel: askAgain });
  // The select is locked until the list or an error arrives. After an error it still offers the
  // empty choice, so a key can be dropped without the list.
  return (
    <Card icon={<KeyRound />} title={text('title')}>
      <p className="packaging-note">{text('hint')}</p>
      <div className="flex gap-2">
        <RowSelect<string | undefined>
          ariaLabel={text('label')}
          disabled={!listed && !error}
          value={value}
          placeholder={value}
          options={[{ value: undefined, label: text('none') }, ...keys.map((key) => optionOf(t, key))]}
          onChange={onChange}
        />
        <StudioButton size="compact" onClick={manage}>
          {text('manage')}
        </StudioButton>
      </div>
      {problem && <Banner tone="err" text={problem} onRetry={isDisabled ? undefined : askAgain} />}
    </Card>
  );
}
