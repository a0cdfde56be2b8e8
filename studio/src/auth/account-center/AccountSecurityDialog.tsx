/*
 * Shows the account settings shell and maps the selected section id to a panel. The id is held in
 * the dialog's state and replaced when the shell reports a new choice. Which panel appears depends
 * on that id and on whether a user is signed in.
 */
import { Coins, KeyRound, MessageCircle, Shield, ShieldCheck, User } from 'lucide-react';
import { useState } from 'react';
import { type SettingsSection, SettingsShell } from '#studio/components/settings-frame/SettingsLayout.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { BillingKeysSettingsPanel } from '../billing-keys/BillingKeysSettingsPanel.tsx';
import { useAuth } from '../session/context.ts';
import { AccountSecurityPanel } from './AccountSecurityPanel.tsx';
import { AccountSettingsPanel } from './AccountSettingsPanel.tsx';

/**
 * Runs on each render, so labels follow the current language. The ids are compared as plain
 * strings in Section and in AccountSecurityPanel, so a renamed id must change there too.
 */
function listSections(t: TranslateFn): SettingsSection[] {
  const account = t('account.group_account', '账号');
  const spending = t('account.group_spending', '消费');
  return [
    { id: 'profile', label: t('account.profile', '账号信息'), icon: User, group: account },
    { id: 'security', label: t('account.security', '登录与安全'), icon: ShieldCheck, group: account },
    { id: 'social', label: t('account.social', '第三方登录'), icon: MessageCircle, group: account },
    { id: 'plan', label: t('account.plan', '账号与积分'), icon: Coins, group: spending },
    { id: 'billing-keys', label: t('account.billing_keys', '计费秘钥'), icon: KeyRound, group: spending },
  ];
}

/** The account centre. */
export function AccountSecurityDialog({
  initialSection = 'profile',
  onCancel,
}: {
  initialSection?: string;
  onCancel: () => void;
}) {
  const { t } = useLanguage();
  // The prop only seeds the state: changing it while the dialog is mounted doesn't switch the
  // section.
  const [section, setSection] = useState(initialSection);
  return (
    <SettingsShell
      title={t('account.title', '账号与安全')}
      icon={<Shield size={16} className="text-accent" />}
      sections={listSections(t)}
      section={section}
      onSectionChange={setSection}
      onClose={onCancel}
    >
      <Section key={section} id={section} />
    </SettingsShell>
  );
}

/**
 * The dialog keys this by section id. Going from 'profile' to 'security' therefore mounts a fresh
 * AccountSecurityPanel and drops the old one's local state, although both ids lead to the same
 * component.
 */
function Section({ id }: { id: string }) {
  const isSignedIn = useAuth().user !== null;
  // The Android packaging dialog opens the account centre even when nobody is signed in. This panel offers the sign-in.
  if (id === 'plan' || !isSignedIn) return <AccountSettingsPanel />;
  // A user is signed in from here on. With no user, even 'billing-keys' has already returned
  // AccountSettingsPanel.
  return id === 'billing-keys' ? <BillingKeysSettingsPanel /> : <AccountSecurityPanel section={id} />;
}
