import { useEffect, useState } from 'react';
import { useLanguage } from '#studio/auth/language.tsx';
import { findSections, SettingsShell } from '#studio/auth/SettingsLayout.tsx';
import { settingsWindowTracker } from '../onboarding/trackers.ts';
import { SettingsPanel } from './panels.tsx';
import { listSettingsSections, useSettingsSection } from './sections.ts';

/** Stands beside the work, which goes on behind it. */
export function SettingsWindow({ onCancel }: { onCancel: () => void }) {
  const { t } = useLanguage();
  const [section, setSection] = useSettingsSection();
  const [query, setQuery] = useState('');
  const sections = listSettingsSections(t);
  useEffect(() => settingsWindowTracker.markOpened(), []);

  const search = (text: string) => {
    setQuery(text);
    const found = findSections(sections, text);
    if (text.trim() && found[0] && !found.some(({ id }) => id === section)) setSection(found[0].id);
  };

  return (
    <SettingsShell
      title={t('settings.title', '设置')}
      modal={false}
      width={920}
      height="min(660px, 86vh)"
      storageKey="settings"
      onClose={onCancel}
      sections={sections}
      section={section}
      onSectionChange={setSection}
      searchable
      query={query}
      onQueryChange={search}
    >
      <SettingsPanel section={section} />
    </SettingsShell>
  );
}
