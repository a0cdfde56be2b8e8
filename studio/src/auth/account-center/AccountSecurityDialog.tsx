import { Coins, KeyRound, MessageCircle, Shield, ShieldCheck, User } from 'lucide-react';
import { useState } from 'react';
import { type SettingsSection, SettingsShell } from '#studio/components/settings-frame/SettingsLayout.tsx';
import { BillingKeysSettingsPanel } from '../billing-keys/BillingKeysSettingsPanel.tsx';
import { useAuth } from '../session/index.ts';
import { AccountSecurityPanel } from './AccountSecurityPanel.tsx';
import { AccountSettingsPanel } from './AccountSettingsPanel.tsx';

const SECTIONS: readonly SettingsSection[] = [
  { id: 'profile', label: '账号信息', icon: User, group: '账号' },
  { id: 'security', label: '登录与安全', icon: ShieldCheck, group: '账号' },
  { id: 'social', label: '第三方登录', icon: MessageCircle, group: '账号' },
  { id: 'plan', label: '账号与积分', icon: Coins, group: '消费' },
  { id: 'billing-keys', label: '计费秘钥', icon: KeyRound, group: '消费' },
];

/** The account centre. */
export function AccountSecurityDialog({
  initialSection = 'profile',
  onCancel,
}: {
  initialSection?: string;
  onCancel: () => void;
}) {
  const [section, setSection] = useState(initialSection);
  return (
    <SettingsShell
      title="账号与安全"
      icon={<Shield size={16} className="text-accent" />}
      sections={SECTIONS}
      section={section}
      onSectionChange={setSection}
      onClose={onCancel}
    >
      <Section key={section} id={section} />
    </SettingsShell>
  );
}

function Section({ id }: { id: string }) {
  const isSignedIn = useAuth().user !== null;
  // The packaging dialogs lead here also when nobody is signed in.
  if (id === 'plan' || !isSignedIn) return <AccountSettingsPanel />;
  return id === 'billing-keys' ? <BillingKeysSettingsPanel /> : <AccountSecurityPanel section={id} />;
}
