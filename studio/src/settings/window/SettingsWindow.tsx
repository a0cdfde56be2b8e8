/*
 * Shows the settings frame in one of two containers while its contents stay the same. The selected
 * section comes from a shared store and the search text from local state; both go into one props
 * object that is spread into either the detached window or the dialog shell. A search can also
 * change the section, so the panel follows the results.
 */
import { useEffect, useState } from 'react';
import { DetachedWindowPortal } from '#studio/components/detached-window/DetachedWindowPortal.tsx';
import { useCloseOnEscape, useDialogLayer } from '#studio/components/dialog/layers.ts';
import { findSections, SettingsLayout, SettingsShell } from '#studio/components/settings-frame/SettingsLayout.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { settingsWindowTracker } from '#studio/registries/signals/trackers.ts';
import { type SettingsHost, SettingsPanel } from './panels.tsx';
import { listSettingsSections, useSettingsSection } from './sections.ts';

/** The settings, on the desktop in a window of their own, else in a dialog that isn't modal. */
export function SettingsWindow({ onCancel, ...host }: SettingsHost & { onCancel: () => void }) {
  const { t } = useLanguage();
  const [section, setSection] = useSettingsSection();
  const [query, setQuery] = useState('');
  const sections = listSettingsSections(t);
  // The empty dependency list marks the opening once per mount, not again whenever the section or
  // the query changes.
  useEffect(() => settingsWindowTracker.markOpened(), []);

  const search = (text: string) => {
    setQuery(text);
    const found = findSections(sections, text);
    // A blank query leaves the section alone. Otherwise the first match is taken, but only if the
    // current section isn't among the matches. If "data" and "about" match while "general" is
    // shown, the section becomes "data"; if "about" is shown, it stays.
    if (text.trim() && found[0] && !found.some(({ id }) => id === section)) setSection(found[0].id);
  };

  const title = t('settings.title', '设置');
  const layout = {
    sections,
    section,
    onSectionChange: setSection,
    searchable: true,
    query,
    onQueryChange: search,
    children: <SettingsPanel section={section} host={host} />,
  };
  if (isDesktopRuntime()) {
    return (
      <DetachedWindowPortal
        windowId="settings"
        title={title}
        detached
        defaultWidth={960}
        defaultHeight={700}
        onRequestClose={onCancel}
      >
        <SettingsLayout {...layout} />
        <KeysOfDialog onClose={onCancel} />
      </DetachedWindowPortal>
    );
  }
  return (
    <SettingsShell
      title={title}
      modal={false}
      width={920}
      height="min(660px, 86vh)"
      storageKey="settings"
      onClose={onCancel}
      {...layout}
    />
  );
}

/** Makes the settings' own window behave like a dialog: its keys don't reach the work, and Escape closes it. */
function KeysOfDialog({ onClose }: { onClose: () => void }) {
  // These hooks have a component of their own because only the detached window needs them, and
  // SettingsWindow couldn't call them conditionally. The Escape hook needs the zIndex of the
  // layer, so the layer comes first.
  const { zIndex } = useDialogLayer();
  useCloseOnEscape(zIndex, onClose);
  return null;
}
