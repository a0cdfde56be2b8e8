/*
 * Binds new cloud asset keys through a form and shows the bound ones below it, page by page,
 * either as a settings card or in a dialog. The form and the list share one result of
 * `useKeyBindings`, so a change started in one also marks the other as busy. After a key is added,
 * the form clears its text fields and the list returns to page one. The providers offered in the
 * form come from a request of their own, which depends on the signed-in user.
 */
import clsx from 'clsx';
import { KeyRound } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import { Banner } from '#studio/components/Banner.tsx';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useAnswer } from '#studio/components/useAnswer.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { fetchAssetProviders } from './assetKeys.ts';
import { KeyList } from './KeyList.tsx';
import { type KeyBindings, useKeyBindings } from './useKeyBindings.ts';

const PAGE_SIZE = 5;

/** The form for the keys to cloud assets: in a dialog, or without `onCancel` as a card of the settings. */
export function CanvasAssetKeysDialogForm({ onCancel }: { onCancel?: () => void }) {
  const { t } = useLanguage();
  const title = t('settings.canvas_asset_keys.title', '秘钥配置');
  const desc = t(
    'settings.canvas_asset_keys.desc',
    '绑定画布资源访问秘钥后，即可在「作品与资产」里浏览并下载云素材。秘钥在画布端创建，只读素材、不涉及生成与扣费。',
  );
  if (!onCancel) {
    return (
      <SettingsGroup title={title}>
        <SettingsRow desc={desc}>
          <KeysBody />
        </SettingsRow>
      </SettingsGroup>
    );
  }
  return (
    <DialogWindow title={title} icon={<KeyRound size={16} />} width={640} height="fit-content" onClose={onCancel}>
      <div className="flex flex-col gap-3">
        <p className="text-muted">{desc}</p>
        <KeysBody scrolls />
      </div>
    </DialogWindow>
  );
}

/**
 * With `scrolls`, the list gets a fixed height and its own scrollbar. The dialog fits its height
 * to its content, so it would otherwise grow and shrink with each editor opened or page turned.
 */
function KeysBody({ scrolls = false }) {
  const { t } = useLanguage();
  // Called once here and handed down. If the form and the list each called it, they would load the
  // keys twice and have separate `busy` flags.
  const bindings = useKeyBindings();
  // The form's `key`, so that a sign-in loads the providers. The backend lists them only for signed-in users.
  const userId = useAuth().user?.userId;
  // The page last asked for. It may lie past the end once keys are deleted, so read `page` below
  // instead.
  const [chosenPage, setPage] = useState(1);
  const keys = bindings.keys ?? [];
  // At least 1, so that an empty list is page 1 of 1. With 11 keys, ceil(11 / 5) gives 3 pages,
  // and page 3 shows slice(10, 15), which holds the one key left over.
  const total = Math.max(1, Math.ceil(keys.length / PAGE_SIZE));
  // Deleting the only key on page 3 leaves 10 keys and a total of 2, so page 2 is shown although
  // `chosenPage` is still 3. The buttons count from this clamped value; counting from
  // `chosenPage`, the first step back would go from 3 to 2 and change nothing on screen.
  const page = Math.min(chosenPage, total);
  return (
    <>
      <NewKeyForm key={userId} bindings={bindings} onAdded={() => setPage(1)} />
      <div className={clsx('flex flex-col border-t border-line pt-3', scrolls && 'h-60 overflow-y-auto')}>
        <KeyList bindings={bindings} shown={keys.slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE)} />
      </div>
      {keys.length > 0 && (
        <div className="flex items-center justify-end gap-2 text-muted tabular-nums">
          <StudioButton size="compact" disabled={page === 1} onClick={() => setPage(page - 1)}>
            {t('settings.canvas_asset_keys.page_prev', '上一页')}
          </StudioButton>
          {t('settings.canvas_asset_keys.page_indicator', '第 {page} / {total} 页', { page, total })}
          <StudioButton size="compact" disabled={page === total} onClick={() => setPage(page + 1)}>
            {t('settings.canvas_asset_keys.page_next', '下一页')}
          </StudioButton>
        </div>
      )}
    </>
  );
}

/**
 * A change of user remounts this form, which also drops the typed name, the typed key and the
 * chosen provider.
 */
function NewKeyForm({ bindings, onAdded }: { bindings: KeyBindings; onAdded: () => void }) {
  const { t } = useLanguage();
  const { user, openLoginModal } = useAuth();
  const { value: providers, error, askAgain } = useAnswer(fetchAssetProviders);
  const [chosen, setChosen] = useState<string>();
  const [name, setName] = useState('');
  const [key, setKey] = useState('');
  // Falls back to the first provider while none is chosen, or if the chosen one is missing from
  // the list. It stays undefined until providers are there, which disables the select.
  const provider = providers?.find(({ providerKey }) => providerKey === chosen) ?? providers?.[0];
  // Empty without a provider or if its address is blank. The submit button is disabled in both
  // cases, so no key is added without an address.
  const baseUrl = provider?.baseUrl.trim() ?? '';
  const providerLabel = t('settings.canvas_asset_keys.provider_label', '服务商');

  async function add(event: FormEvent): Promise<void> {
    // Without this, the browser would submit the form itself and reload the page.
    event.preventDefault();
    // `bindings.add` reports a failure by resolving to false, not by rejecting. The typed name and
    // key then stay in place for another try.
    if (!(await bindings.add({ name, baseUrl, key }))) return;
    // The chosen provider is kept, so that several keys for it can be added in a row.
    setName('');
    setKey('');
    onAdded();
  }

  return (
    <form className="flex flex-col gap-2" onSubmit={(event) => void add(event)}>
      <div className="grid grid-cols-[180px_1fr] gap-2">
        <RowSelect
          className="h-control!"
          ariaLabel={providerLabel}
          placeholder={providerLabel}
          disabled={!provider}
          value={provider?.providerKey}
          options={(providers ?? []).map((offered) => ({ value: offered.providerKey, label: offered.name }))}
          onChange={setChosen}
        />
        <input
          className="studio-input"
          placeholder={t('settings.canvas_asset_keys.name_placeholder', '秘钥名称，例如：画布主号')}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </div>
      {error !== undefined && (
        <Banner
          tone="err"
          text={t('settings.canvas_asset_keys.provider_load_failed', '服务商列表加载失败，请稍后重试')}
          retryLabel={user ? undefined : t('auth.login_button', '登录')}
          onRetry={user ? askAgain : () => openLoginModal()}
        />
      )}
      {providers?.length === 0 && (
        <p className="text-warn">
          {t('settings.canvas_asset_keys.provider_empty', '暂无可用服务商，请联系管理员开通')}
        </p>
      )}
      <div className="flex gap-2">
        <input
          className="studio-input"
          type="password"
          autoComplete="off"
          placeholder={t('settings.canvas_asset_keys.key_placeholder', '粘贴画布端生成的秘钥（ck_…）')}
          value={key}
          onChange={(event) => setKey(event.target.value)}
        />
        <StudioButton
          type="submit"
          variant="primary"
          loading={bindings.busy}
          disabled={!name.trim() || !key.trim() || !baseUrl}
        >
          {t('settings.canvas_asset_keys.add', '添加秘钥')}
        </StudioButton>
      </div>
    </form>
  );
}
