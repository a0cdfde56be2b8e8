/*
 * Shows which sign-in methods an account has and lets the user change the user name. Both parts
 * are drawn from an AccountSecurity record; the list only displays it, while the form passes a
 * trimmed name to `handleUpdateUsername` through `attempt`. Names that break the local rules end
 * there with an error and cause no request. An accepted name is reported with `changed`, so the
 * record is loaded again.
 */
import { Check } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { translate, useLanguage } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { type AccountSecurity, updateUsername } from '../account/accountApi.ts';
import { accountKindLabel, identifyAccount, usesOtp } from '../account/accountRules.ts';
import { changed, type Outcome, refusalOf, type SecurityForm } from './useAccountSecurity.ts';

/**
 * The text and the check mark come from separate fields: `phone` gives the text to show,
 * `phoneBound` decides on the mark. WeChat is listed only in the desktop runtime, where it can be
 * bound.
 */
export function SignInMethods({
  username,
  phone,
  phoneBound,
  email,
  emailBound,
  hasPassword,
  wechatBound,
}: AccountSecurity) {
  const { t } = useLanguage();
  const unset = t('account.unset', '未设置');
  const [bound, unbound] = [t('account.bound', '已绑定'), t('account.unbound', '未绑定')];
  // A plain function that returns a row, not a component. If `holds` is false, React renders
  // nothing as the control.
  const row = (title: string, desc: string, holds: boolean) => (
    <SettingsRow title={title} desc={desc} control={holds && <Check size={16} className="text-ok" />} />
  );
  return (
    <SettingsGroup title={t('account.methods', '当前状态')}>
      {row(t('account.username', '用户名'), username || unset, Boolean(username))}
      {row(t('account.phone', '手机号'), phone || unbound, phoneBound)}
      {row(t('account.email', '邮箱'), email || unbound, emailBound)}
      {row(t('account.password', '登录密码'), hasPassword ? t('account.set', '已设置') : unset, hasPassword)}
      {isDesktopRuntime() && row(t('account.wechat', '微信'), wechatBound ? bound : unbound, wechatBound)}
    </SettingsGroup>
  );
}

/**
 * Refuses a name locally if the sign-in would read it as something else, and asks the backend only
 * after both checks.
 */
async function handleUpdateUsername(name: string): Promise<Outcome> {
  const { kind, valid } = identifyAccount(name);
  // Has to come before the test of `valid`, which is judged per kind: '13800138000' is valid as a
  // phone number and would pass. '12345' is an incomplete number, but gets this more exact message
  // too.
  if (usesOtp(kind)) {
    const text = '用户名不能是{kind}格式，否则登录时会被识别成{kind}';
    return { error: translate('account.rename_kind', text, { kind: accountKindLabel(kind) }) };
  }
  if (!valid) {
    const text = '用户名需 2-64 位，可用中文、字母、数字、下划线或连字符，首位不能是下划线或连字符';
    return { error: translate('account.rename_rule', text) };
  }
  return (
    refusalOf(await updateUsername(name), translate('account.rename_failed', '用户名修改失败')) ??
    changed(translate('account.renamed', '用户名已修改，下次登录请使用新用户名'))
  );
}

/**
 * `canChangeUsername` disables both the field and the button, and also picks the description.
 */
export function UsernameGroup({ security: { username = '', canChangeUsername }, loading, attempt }: SecurityForm) {
  const { t } = useLanguage();
  // The record's name is only the initial draft. A later reload doesn't overwrite what is in the
  // field.
  const [nameDraft, setNameDraft] = useState(username);
  // The trimmed name is both sent and tested by the button, so a draft of spaces can't be
  // submitted.
  const name = nameDraft.trim();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    attempt(() => handleUpdateUsername(name));
  };
  return (
    <SettingsGroup title={t('account.rename', '修改用户名')}>
      <SettingsRow
        title={t('account.username', '用户名')}
        desc={
          canChangeUsername
            ? t('account.rename_desc', '当前为 {username}，可自行修改一次；建议换成好记的名字。', { username })
            : t('account.rename_used', '仅有的一次改名机会已使用。')
        }
      >
        <form className="flex gap-2" onSubmit={submit}>
          <input
            className="studio-input max-w-80"
            placeholder={t('account.new_username', '新用户名')}
            maxLength={32}
            disabled={!canChangeUsername}
            readOnly={loading}
            value={nameDraft}
            onChange={(event) => setNameDraft(event.target.value)}
          />
          <StudioButton type="submit" variant="primary" disabled={!canChangeUsername || loading || !name}>
            {t('account.rename_action', '修改')}
          </StudioButton>
        </form>
      </SettingsRow>
    </SettingsGroup>
  );
}
