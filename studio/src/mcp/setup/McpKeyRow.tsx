/*
 * Lets a signed-in author create, list and revoke the keys with which outside agents act for the
 * account. `useConnectorKeys` holds the list, the busy and error states and the newly made key;
 * the components here display them and pass on clicks. Creating takes a number of days from the
 * expiry menu, and revoking goes through a confirmation first. A new key is shown in full until
 * the author says it is saved, while the list shows only prefixes. Signed out, the row offers a
 * login instead.
 */
import clsx from 'clsx';
import { ChevronDown, KeyRound, ShieldOff } from 'lucide-react';
import { useState } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import { Banner } from '#studio/components/Banner.tsx';
import { ConfirmDialog } from '#studio/components/dialog/ConfirmDialog.tsx';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { InspectorHelpPopover } from '#studio/components/inspector/InspectorHelpPopover.tsx';
import { SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { currentLang, type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { CONNECTOR_KEY_VARIABLE } from '../../../desktop/bridge/mcp.ts';
import { CopyButton } from './CopyButton.tsx';
import { type ConnectorKey, useConnectorKeys } from './useConnectorKeys.ts';

/** In days; 0 stands for a key that never expires. */
const EXPIRY_OPTIONS = [7, 30, 90, 0];

const HELP = `MCP 密钥等同于该账号在 MCP 中的访问权限。
外部智能体（WorkBuddy、Cursor、Claude 等）凭此密钥连接本机 Studio 后，即可代表当前账号调用 MCP 能力。
密钥由服务端签发，可跨设备使用；如需临时授权，可设置有效期，到期自动失效。
随时可在本页吊销，吊销后立即失效。`;

export function McpKeyRow() {
  const { user } = useAuth();
  // A new `key` resets the row when the account changes, so that nobody sees another account's keys.
  return <KeysOfAccount key={user?.userId} />;
}

function KeysOfAccount() {
  const { t } = useLanguage();
  const { user, openLoginModal } = useAuth();
  // The flag tells the hook whether anyone is signed in. Hooks can't be called conditionally, so
  // it is called for signed-out users too.
  const { activeKeys, loadError, load, revealed, isBusy, create, revoke, hideRevealed } = useConnectorKeys(
    user !== null,
  );
  // Id of the key whose revocation awaits confirmation; null keeps the dialog closed.
  const [revoking, setRevoking] = useState<string | null>(null);
  // A list that hasn't loaded counts as 0 here. The hint for an empty list below tests the list
  // itself, so it doesn't appear before loading is done.
  const count = activeKeys?.length ?? 0;
  const askForLogin = () => openLoginModal(t('settings.mcp_key.login_reason', '生成 MCP 密钥需要先登录账号'));
  return (
    <SettingsRow
      title={<KeyTitle count={loadError ? null : count} />}
      control={
        user ? (
          <CreateControl
            label={
              count > 0 ? t('settings.mcp_key.create_again', '重新生成') : t('settings.mcp_key.create', '生成密钥')
            }
            isBusy={isBusy}
            onCreate={create}
          />
        ) : (
          <StudioButton onClick={askForLogin}>{t('settings.mcp_key.login_create', '登录后生成')}</StudioButton>
        )
      }
    >
      {revealed && <RevealedKey text={revealed.key} onSaved={hideRevealed} />}
      {!user && <p className="text-muted">{t('settings.mcp_key.login_hint', '登录账号后即可生成密钥。')}</p>}
      {loadError && <Banner tone="err" text={loadError} onRetry={load} />}
      {activeKeys?.length === 0 && !revealed && (
        <p className="text-muted">
          {t('settings.mcp_key.empty', '尚未生成密钥。生成后填入外部智能体的 MCP 配置即可识别本账号。')}
        </p>
      )}
      {activeKeys?.map((key) => (
        <div key={key.id} className="flex items-center gap-3">
          <code className="font-mono">{key.keyPrefix}…</code>
          <span className="flex-1 text-muted">{describeUse(key, t)}</span>
          <StudioButton variant="danger" size="compact" loading={isBusy} onClick={() => setRevoking(key.id)}>
            <ShieldOff />
            {t('settings.mcp_key.revoke', '吊销')}
          </StudioButton>
        </div>
      ))}
      {revoking !== null && (
        <ConfirmDialog
          open
          danger
          message={t(
            'settings.mcp_key.revoke_confirm',
            '吊销后该密钥立即失效，已配置的外部智能体需要重新填写。确认吊销？',
          )}
          onCancel={() => setRevoking(null)}
          onConfirm={() => {
            // `revoking` still holds the id on the next line, since the setter affects only the
            // next render. The dialog closes at once, and the revoke buttons show the progress
            // through `isBusy`.
            setRevoking(null);
            void revoke(revoking);
          }}
        />
      )}
    </SettingsRow>
  );
}

/** `count` is null if the keys could not be loaded. */
function KeyTitle({ count }: { count: number | null }) {
  // Null hides the badge, so a failed load isn't mistaken for having no keys; 0 gives the muted
  // badge, 2 the accented one with its count.
  const { t } = useLanguage();
  return (
    <span className="flex items-center gap-2">
      {t('settings.mcp_key.title', 'MCP 密钥')}
      {count !== null && (
        <span
          className={clsx(
            'rounded-sm px-1.5 text-xs',
            count > 0 ? 'bg-accent-soft text-accent' : 'bg-raised text-muted',
          )}
        >
          {count > 0
            ? t('settings.mcp_key.badge_active', '已生成 {count} 个', { count })
            : t('settings.mcp_key.badge_idle', '未生成')}
        </span>
      )}
      <InspectorHelpPopover
        label={t('settings.mcp_key.help_label', 'MCP 密钥说明')}
        text={t('settings.mcp_key.desc', HELP)}
      />
    </span>
  );
}

function CreateControl({
  label,
  isBusy,
  onCreate,
}: {
  label: string;
  isBusy: boolean;
  /**
   * Gets the lifetime in days, with 0 for a key without expiry.
   */
  onCreate: (days: number) => unknown;
}) {
  const { t } = useLanguage();
  // Has to be one of `EXPIRY_OPTIONS`, or the menu opens with nothing checked.
  const [chosen, setChosen] = useState(30);
  const labelOf = (days: number) =>
    days > 0 ? t('settings.mcp_key.days', '{days} 天', { days }) : t('settings.mcp_key.endless', '长期');
  // The menu works with string ids, so each number is turned into text and back: 90 becomes '90'
  // and is picked as 90, and '0' becomes 0 again, the endless option.
  return (
    <>
      <span className="text-muted">{t('settings.mcp_key.expiry', '有效期')}</span>
      <DropdownMenu
        ariaLabel={t('settings.mcp_key.expiry_label', '密钥有效期')}
        minWidth={120}
        align="end"
        items={EXPIRY_OPTIONS.map((days) => ({ id: String(days), label: labelOf(days), checked: days === chosen }))}
        onPick={(days) => setChosen(Number(days))}
        trigger={
          <StudioButton>
            {labelOf(chosen)}
            <ChevronDown />
          </StudioButton>
        }
      />
      <StudioButton variant="primary" loading={isBusy} onClick={() => onCreate(chosen)}>
        {label}
      </StudioButton>
    </>
  );
}

/**
 * Copying doesn't close the panel; only the second button calls `onSaved`, so the key stays
 * visible for another try if copying fails.
 */
function RevealedKey({ text, onSaved }: { text: string; onSaved: () => void }) {
  const { t } = useLanguage();
  return (
    <div className="flex flex-col gap-2 rounded-md border border-warn/40 bg-warn/10 p-3">
      <p className="flex items-center gap-2 text-warn">
        <KeyRound size={14} />
        {t('settings.mcp_key.shown_once', '密钥仅显示一次，请立即保存')}
      </p>
      <code className="font-mono break-all select-all">{text}</code>
      <p className="text-muted">
        {t('settings.mcp_key.where', '本页的配置代码已带上它；已有的配置请在 env 中加入 {variable}。', {
          variable: CONNECTOR_KEY_VARIABLE,
        })}
      </p>
      <div className="flex gap-2">
        <CopyButton size="compact" text={text} notice={t('settings.mcp_key.copied', '密钥已复制')}>
          {t('settings.mcp_key.copy', '复制密钥')}
        </CopyButton>
        <StudioButton variant="ghost" size="compact" onClick={onSaved}>
          {t('settings.mcp_key.saved', '我已保存')}
        </StudioButton>
      </div>
    </div>
  );
}

/**
 * Joins validity and last use into one line. A key without an expiry that nobody has used gives
 * '长期有效 · 尚未使用'.
 */
function describeUse({ expiresAt, lastUsedAt }: ConnectorKey, t: TranslateFn): string {
  const unused = t('settings.mcp_key.unused', '尚未使用');
  const formatTime = (time: string) => {
    const date = new Date(time);
    // The studio's language decides the date format, not the system's.
    return Number.isNaN(date.getTime()) ? unused : date.toLocaleDateString(currentLang());
  };
  const validity = expiresAt
    ? t('settings.mcp_key.valid_until', '有效期至 {date}', { date: formatTime(expiresAt) })
    : t('settings.mcp_key.valid_endless', '长期有效');
  const use = lastUsedAt
    ? t('settings.mcp_key.last_used', '最近使用 {date}', { date: formatTime(lastUsedAt) })
    : unused;
  return `${validity} · ${use}`;
}
