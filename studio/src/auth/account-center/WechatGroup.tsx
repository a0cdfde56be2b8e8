import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { bindWechatAccount, getWechatBindUrl, unbindWechatAccount } from '../account/index.ts';
import { changed, type Outcome, refusalOf, type SecurityForm } from './useAccountSecurity.ts';

async function bind(): Promise<Outcome> {
  const { ok, data } = await getWechatBindUrl();
  const { authUrl, redirectUri = '' } = data;
  if (!ok || !authUrl) return { error: data.message || '微信绑定暂未开放' };
  const scanned = await globalThis.vantoroDesktop?.wechatAuthorize({ authUrl, redirectUri });
  // The user has closed WeChat's page.
  if (!scanned) return {};
  return refusalOf(await bindWechatAccount(scanned.code, scanned.state), '微信绑定失败') ?? changed('微信已绑定');
}

const unbind = async (): Promise<Outcome> =>
  refusalOf(await unbindWechatAccount(), '解绑失败') ?? changed('微信已解绑');

export function WechatGroup(form: SecurityForm) {
  return (
    <SettingsGroup title="微信">
      {isDesktopRuntime() ? <WechatRow {...form} /> : <SettingsRow desc="当前环境不支持微信绑定。" />}
    </SettingsGroup>
  );
}

function WechatRow({ security: { wechatBound, hasPassword }, loading, attempt }: SecurityForm) {
  return wechatBound ? (
    <SettingsRow
      title="已绑定"
      desc={hasPassword ? '可直接扫码登录。' : '微信是当前唯一能用的登录方式，请先设置密码再解绑。'}
      control={
        <StudioButton variant="danger" disabled={loading || !hasPassword} onClick={() => attempt(unbind)}>
          解绑微信
        </StudioButton>
      }
    />
  ) : (
    <SettingsRow
      title="未绑定"
      desc="绑定后可扫码登录，无需输密码或验证码。"
      control={
        <StudioButton variant="primary" disabled={loading} onClick={() => attempt(bind)}>
          扫码绑定微信
        </StudioButton>
      }
    />
  );
}
