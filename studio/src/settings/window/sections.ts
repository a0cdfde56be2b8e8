/*
 * Defines the navigation of the settings and holds the selected section. The definitions are built
 * once when the module loads, so they carry translation keys; listSettingsSections turns them into
 * labels with the translate function of the moment. The selection lives in a store outside React,
 * which lets other code choose a section before the window exists and keeps the choice after it is
 * closed.
 */
import { Database, Gauge, Info, Keyboard, KeyRound, Plug, Settings2 } from 'lucide-react';
import type { SettingsSection } from '#studio/components/settings-frame/SettingsLayout.tsx';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';

/**
 * Holds keys in place of finished texts, since the language can change while the list stays the
 * same. The group is repeated in each section instead of being nested, and sections of one group
 * stand next to each other in the list; keep it so when adding one.
 */
interface SectionDefinition extends Pick<SettingsSection, 'id' | 'icon' | 'keywords'> {
  /**
   * The fallback beside each key does two jobs: the translate function gets it, and it also
   * becomes a search keyword. For "general" the keywords start with 通用, 设置, 语言, whatever the
   * current language is.
   */
  labelKey: string;
  labelFallback: string;
  groupKey: string;
  groupFallback: string;
}

/** All sections, in the order of the navigation. */
export const SETTINGS_SECTIONS: readonly SectionDefinition[] = [
  {
    id: 'general',
    labelKey: 'settings.section.general',
    labelFallback: '通用',
    groupKey: 'settings.group.basic',
    groupFallback: '设置',
    icon: Settings2,
    keywords: ['语言', '草稿', '更新', 'language', 'draft', 'update', 'general'],
  },
  {
    id: 'shortcuts',
    labelKey: 'settings.section.shortcuts',
    labelFallback: '快捷键',
    groupKey: 'settings.group.basic',
    groupFallback: '设置',
    icon: Keyboard,
    keywords: ['热键', 'shortcut', 'hotkey'],
  },
  {
    id: 'performance',
    labelKey: 'settings.section.performance',
    labelFallback: '性能',
    groupKey: 'settings.group.features',
    groupFallback: '功能',
    icon: Gauge,
    keywords: ['渲染', 'GPU', '性能配置', 'performance'],
  },
  {
    id: 'mcp',
    labelKey: 'settings.section.mcp',
    labelFallback: '外部智能体 (MCP)',
    groupKey: 'settings.group.features',
    groupFallback: '功能',
    icon: Plug,
    keywords: ['MCP', '智能体', '协同', '外部智能体', 'agent'],
  },
  {
    id: 'keys',
    labelKey: 'settings.section.keys',
    labelFallback: '密钥管理',
    groupKey: 'settings.group.features',
    groupFallback: '功能',
    icon: KeyRound,
    keywords: ['密钥', '秘钥', 'API key', '云素材', 'key'],
  },
  {
    id: 'data',
    labelKey: 'settings.section.data',
    labelFallback: '数据与安全',
    groupKey: 'settings.group.data',
    groupFallback: '数据与安全',
    icon: Database,
    keywords: ['回收池', '回收站', '日志', '重置引导', '网站', 'recycle', 'log', 'reset', 'web'],
  },
  {
    id: 'about',
    labelKey: 'settings.section.about',
    labelFallback: '关于与支持',
    groupKey: 'settings.group.about',
    groupFallback: '关于与支持',
    icon: Info,
    keywords: ['关于', '版本', '文档', '扩展', 'about', 'docs', 'help'],
  },
];

/** The sections in the author's language. The Chinese names stay as keywords, so that the search finds both. */
export const listSettingsSections = (t: TranslateFn): SettingsSection[] =>
  SETTINGS_SECTIONS.map(({ id, icon, keywords = [], labelKey, labelFallback, groupKey, groupFallback }) => ({
    id,
    icon,
    label: t(labelKey, labelFallback),
    group: t(groupKey, groupFallback),
    keywords: [labelFallback, groupFallback, ...keywords],
  }));

/** The section that the window shows, or will show. Set it before opening the window at a section. */
export const settingsStore = createSignalStore('general');

/**
 * Looks like the pair from useState, but the state is shared: a change made by one caller reaches
 * each component that uses the hook. The setter is handed over detached from the store, so it must
 * work without "this". It accepts any string and doesn't check that a section has this id.
 */
export const useSettingsSection = (): [string, (section: string) => void] => [
  useSignalStore(settingsStore),
  settingsStore.set,
];
