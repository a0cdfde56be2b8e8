/*
 * Lets the user create billing keys and manage the existing ones. The panel owns the list and the
 * id of the key being funded; the rows report changes upward, and `reload` then fetches both the
 * list and the account. `NewKeyGroup` keeps its label and the new key's full value to itself and
 * only asks for the list to be loaded again.
 */
import { type FormEvent, useState } from 'react';
import { Banner } from '#studio/components/Banner.tsx';
import { notify } from '#studio/components/notice.tsx';
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useAnswer } from '#studio/components/useAnswer.ts';
import { useCopyFeedback } from '#studio/components/useCopyFeedback.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useAuth } from '../session/context.ts';
import { BillingKeyRow } from './BillingKeyRow.tsx';
import { type BillingKey, createBillingKey, fetchBillingKeys } from './billingKeys.ts';
import { useAction } from './useAction.ts';

export function BillingKeysSettingsPanel() {
  const { t } = useLanguage();
  const { refreshUser } = useAuth();
  const { value: listed, error, askAgain } = useAnswer(fetchBillingKeys);
  // The last list stays visible while the next one loads, and if that fails.
  const [keys, setKeys] = useState<BillingKey[]>([]);
  // Setting state while rendering makes React render again at once with the new list. The
  // comparison ends this: on the next pass `keys` is the same array as `listed`. Without it the
  // component would render in an endless loop.
  if (listed && listed !== keys) setKeys(listed);
  // One id for the whole list, so opening the form in one row closes it in another.
  const [fundedId, setFundedId] = useState<string | null>(null);

  // Actions on a key may also move credits from or to the account, so the account's balance is loaded again.
  const reload = () => {
    askAgain();
    void refreshUser();
  };
  // An error banner can stand above the rows of the last list. The hint row needs both no keys and
  // no error; `listed` then tells an empty account from a list that is still loading.
  return (
    <>
      <NewKeyGroup onCreated={askAgain} />
      <SettingsGroup title={t('billing.mine', '我的秘钥')}>
        {error !== undefined && (
          <SettingsRow>
            <Banner tone="err" text={error} onRetry={askAgain} />
          </SettingsRow>
        )}
        {keys.length === 0 && error === undefined && (
          <SettingsRow
            desc={
              listed
                ? t('billing.none', '还没有秘钥。未选择秘钥的独立包会降级为普通交互（仍可游玩）。')
                : t('common.loading', '加载中…')
            }
          />
        )}
        {keys.map((key) => (
          <BillingKeyRow
            key={key.id}
            billingKey={key}
            isFunding={fundedId === key.id}
            onFundingChange={(opens) => setFundedId(opens ? key.id : null)}
            onChanged={reload}
          />
        ))}
      </SettingsGroup>
    </>
  );
}

/**
 * Creating a key moves no credits, so the parent passes `askAgain` here and not `reload`.
 */
function NewKeyGroup({ onCreated }: { onCreated: () => void }) {
  const { t } = useLanguage();
  const [label, setLabel] = useState('');
  // The full key lives only in this state. It stays visible until another key is created or the
  // panel unmounts, and cannot be read from the list later.
  const [keyValue, setKeyValue] = useState<string>();
  const { busy, run } = useAction();

  function create(event: FormEvent): void {
    event.preventDefault();
    run(async () => {
      // The key is stored before anything else happens, since the backend will not send it again.
      // If the request fails, none of these steps run: the typed label stays for another try, and
      // so does a key shown earlier.
      setKeyValue((await createBillingKey(label)).keyValue);
      setLabel('');
      onCreated();
      notify('success', t('billing.created', '秘钥已创建，请立即复制保存（只展示一次）'));
    });
  }
  const { copyText } = useCopyFeedback();
  const copy = (text: string) =>
    copyText(text, text, {
      success: t('common.copied', '已复制'),
      error: t('settings.mcp_config.copy_failed', '复制失败，请手动选择复制'),
    });

  return (
    <SettingsGroup title={t('billing.new', '新建计费秘钥')}>
      <SettingsRow
        title={t('billing.create', '创建秘钥')}
        desc={t('billing.create_desc', '创建时余额为 0；需要从账户积分划入后才能用于独立包的大模型语音。')}
      >
        <form className="flex gap-2" onSubmit={create}>
          <input
            className="studio-input"
            placeholder={t('billing.name_hint', '秘钥名称（如 Steam 正式包）')}
            maxLength={64}
            value={label}
            onChange={(event) => setLabel(event.target.value)}
          />
          <StudioButton type="submit" variant="primary" loading={busy}>
            {t('billing.create_action', '创建')}
          </StudioButton>
        </form>
      </SettingsRow>
      {keyValue && (
        <SettingsRow
          title={t('billing.shown_once', '新秘钥（只展示一次）')}
          desc={t('billing.shown_once_desc', '请立即复制保存。关闭后只能看到掩码。')}
        >
          <div className="flex items-center gap-2">
            <code className="min-w-0 flex-1 rounded-md bg-field px-2.5 py-1.5 font-mono wrap-anywhere select-all">
              {keyValue}
            </code>
            <StudioButton onClick={() => copy(keyValue)}>{t('common.copy', '复制')}</StudioButton>
          </div>
        </SettingsRow>
      )}
    </SettingsGroup>
  );
}
