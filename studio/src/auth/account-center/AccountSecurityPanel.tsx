/*
 * Gets the account's security record from one hook and shows the groups that belong to the given
 * section. Until a record or an error arrives, a loading row takes their place. The groups that
 * edit the account receive the hook's whole form, so they share its state and operations.
 */
import { Banner } from '#studio/components/Banner.tsx';
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { BindingGroup, PasswordGroup } from './credentials.tsx';
import { SignInMethods, UsernameGroup } from './profile.tsx';
import { type SecurityForm, useAccountSecurity } from './useAccountSecurity.ts';
import { WechatGroup } from './WechatGroup.tsx';

/** Shows the ways to sign in to the account, once its record is loaded. */
export function AccountSecurityPanel({ section }: { section: string }) {
  const { t } = useLanguage();
  const form = useAccountSecurity();
  // Retry is offered only when an error leaves no record to show; once a record is loaded, an
  // error appears above the groups and they stay visible.
  const { security, error, notice } = form;
  return (
    <>
      <div className="mb-4 empty:hidden">
        {error && <Banner tone="err" text={error} onRetry={security ? undefined : form.reload} />}
        {notice && <Banner tone="ok" text={notice} />}
      </div>
      {security && <Groups section={section} form={{ ...form, security }} />}
      {!security && !error && (
        <SettingsGroup>
          <SettingsRow desc={t('account.loading', '正在加载账号信息…')} />
        </SettingsGroup>
      )}
    </>
  );
}

/**
 * The caller renders this only with a loaded record, so form.security is never null. An id other
 * than 'social' or 'security' falls through to the profile groups. There, the username key
 * remounts UsernameGroup after a rename, resetting its local state.
 */
function Groups({ section, form }: { section: string; form: SecurityForm }) {
  if (section === 'social') return <WechatGroup {...form} />;
  return section === 'security' ? (
    <>
      <BindingGroup {...form} />
      <PasswordGroup {...form} />
    </>
  ) : (
    <>
      <SignInMethods {...form.security} />
      <UsernameGroup key={form.security.username} {...form} />
    </>
  );
}
