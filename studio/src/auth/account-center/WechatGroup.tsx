/*
 * Binds WeChat to the signed-in account or unbinds it, in the desktop runtime only; elsewhere one
 * line says that it isn't supported. `bind` and `unbind` don't touch the interface: each returns
 * an Outcome, which `attempt` from the form's props shows. An outcome made by `changed` also
 * reloads the account's record, and the new `wechatBound` then swaps the row.
 */
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { bindWechatAccount, getWechatBindUrl, unbindWechatAccount } from '../account/accountApi.ts';
import { changed, type Outcome, refusalOf, type SecurityForm } from './useAccountSecurity.ts';

/**
 * Gets the address, has the desktop bridge authorize it, then posts the code and state that came
 * back. Only the last step can report a change.
 */
async function bind(): Promise<Outcome> {
  const { ok, data } = await getWechatBindUrl();
  const { authUrl, redirectUri = '' } = data;
  // An answer without an address counts as a refusal, even if its HTTP status is fine.
  if (!ok || !authUrl) return { error: data.message || translate('account.wechat_closed', '微信绑定暂未开放') };
  // Without the bridge this gives undefined, which ends the same way as a cancelled scan: no
  // message, and the form is enabled again.
  const scanned = await globalThis.vantoroDesktop?.wechatAuthorize({ authUrl, redirectUri });
  // WeChat's page was closed or timed out, for example.
  if (!scanned) return {};
  const answer = await bindWechatAccount(scanned.code, scanned.state);
  return (
    refusalOf(answer, translate('account.wechat_bind_failed', '微信绑定失败')) ??
    changed(translate('account.wechat_bind_done', '微信已绑定'))
  );
}

/**
 * `refusalOf` gives null on success, so `??` reaches `changed` only then.
 */
const unbind = async (): Promise<Outcome> =>
  refusalOf(await unbindWechatAccount(), translate('account.wechat_unbind_failed', '解绑失败')) ??
  changed(translate('account.wechat_unbind_done', '微信已解绑'));

export function WechatGroup(form: SecurityForm) {
  const { t } = useLanguage();
  return (
    <SettingsGroup title={t('account.wechat', '微信')}>
      {isDesktopRuntime() ? (
        <WechatRow {...form} />
      ) : (
        <SettingsRow desc={t('account.wechat_unsupported', '当前环境不支持微信绑定。')} />
      )}
    </SettingsGroup>
  );
}

/**
 * Unbinding stays disabled until a password is set, and both buttons are disabled while a request
 * runs.
 */
function WechatRow({ security: { wechatBound, hasPassword }, loading, attempt }: SecurityForm) {
  const { t } = useLanguage();
  return wechatBound ? (
    <SettingsRow
      title={t('account.bound', '已绑定')}
      desc={
        hasPassword
          ? t('account.wechat_direct', '可直接扫码登录。')
          : t('account.wechat_only', '微信是当前唯一能用的登录方式，请先设置密码再解绑。')
      }
      control={
        <StudioButton variant="danger" disabled={loading || !hasPassword} onClick={() => attempt(unbind)}>
          {t('account.wechat_unbind', '解绑微信')}
        </StudioButton>
      }
    />
  ) : (
    <SettingsRow
      title={t('account.unbound', '未绑定')}
      desc={t('account.wechat_desc', '绑定后可扫码登录，无需输密码或验证码。')}
      control={
        <StudioButton variant="primary" disabled={loading} onClick={() => attempt(bind)}>
          {t('account.wechat_bind', '扫码绑定微信')}
        </StudioButton>
      }
    />
  );
}
