import { Check } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { accountKindLabel, type AccountSecurity, identifyAccount, updateUsername, usesOtp } from '../account/index.ts';
import { changed, type Outcome, refusalOf, type SecurityForm } from './useAccountSecurity.ts';

export function SignInMethods({
  username,
  phone,
  phoneBound,
  email,
  emailBound,
  hasPassword,
  wechatBound,
}: AccountSecurity) {
  const row = (title: string, desc: string, holds: boolean) => (
    <SettingsRow title={title} desc={desc} control={holds && <Check size={16} className="text-ok" />} />
  );
  return (
    <SettingsGroup title="当前状态">
      {row('用户名', username || '未设置', Boolean(username))}
      {row('手机号', phone || '未绑定', phoneBound)}
      {row('邮箱', email || '未绑定', emailBound)}
      {row('登录密码', hasPassword ? '已设置' : '未设置', hasPassword)}
      {isDesktopRuntime() && row('微信', wechatBound ? '已绑定' : '未绑定', wechatBound)}
    </SettingsGroup>
  );
}

async function handleUpdateUsername(name: string): Promise<Outcome> {
  const { kind, valid } = identifyAccount(name);
  const label = accountKindLabel(kind);
  if (usesOtp(kind)) return { error: `用户名不能是${label}格式，否则登录时会被识别成${label}` };
  if (!valid) return { error: '用户名需 2-64 位，可用中文、字母、数字、下划线或连字符，首位不能是下划线或连字符' };
  return refusalOf(await updateUsername(name), '用户名修改失败') ?? changed('用户名已修改，下次登录请使用新用户名');
}

export function UsernameGroup({ security: { username = '', canChangeUsername }, loading, attempt }: SecurityForm) {
  const [nameDraft, setNameDraft] = useState(username);
  const name = nameDraft.trim();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    attempt(() => handleUpdateUsername(name));
  };
  return (
    <SettingsGroup title="修改用户名">
      <SettingsRow
        title="用户名"
        desc={
          canChangeUsername ? `当前为 ${username}，可自行修改一次；建议换成好记的名字。` : '仅有的一次改名机会已使用。'
        }
      >
        <form className="flex gap-2" onSubmit={submit}>
          <input
            className="studio-input max-w-80"
            placeholder="新用户名"
            maxLength={32}
            disabled={!canChangeUsername}
            readOnly={loading}
            value={nameDraft}
            onChange={(event) => setNameDraft(event.target.value)}
          />
          <StudioButton type="submit" variant="primary" disabled={!canChangeUsername || loading || !name}>
            修改
          </StudioButton>
        </form>
      </SettingsRow>
    </SettingsGroup>
  );
}
