import type { DropdownMenuItem } from '#studio/components/dropdown/DropdownMenuList.tsx';
import type { Lang } from '#studio/i18n/dictionaries.ts';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import type { ResolvedMenuItem } from '#studio/registries/menus.ts';

/** A row of the top bar's menu, and of the command palette. */
export interface MenuEntry extends DropdownMenuItem {
  commandId?: string | undefined;
  /** Called when the entry is picked, for entries without a command. */
  run?: () => void;
}

export const TOGGLE_CONSOLE_ID = 'builtin.menu.view.toggleConsole';

/** The order of the file menu. Items that are not registered or not offered are left out. */
const FILE_ENTRIES = [
  'builtin.menu.file.openFolder',
  'builtin.menu.file.openPloq',
  'builtin.menu.file.revealProjectFolder',
  'builtin.menu.file.newWindow',
  'builtin.menu.file.closeProject',
  'template.submit',
];

export interface UnifiedMenuInput {
  fileItems: readonly ResolvedMenuItem[];
  helpItems: readonly ResolvedMenuItem[];
  /** The works that a plain browser has stored. */
  storedWorks: readonly MenuEntry[];
  /** The items that extensions have put into any of the top bar's menus. */
  extensionItems: readonly ResolvedMenuItem[];
  lang: Lang;
  t: TranslateFn;
  consoleVisible: boolean;
  /** The shortcuts as the platform writes them, or an empty text. */
  consoleChord: string;
  settingsChord: string;
}

export function buildUnifiedSettingsItems({
  fileItems,
  helpItems,
  storedWorks,
  extensionItems,
  lang,
  t,
  ...options
}: UnifiedMenuInput): MenuEntry[] {
  const languageCommand = lang === 'zh' ? 'builtin.menu.language.setEn' : 'builtin.menu.language.setZh';
  const resetHints = helpItems.filter(({ id }) => id === 'builtin.menu.help.resetOnboarding');
  return [
    header('hdr-project', t('topbar.group.project', '作品与文件')),
    ...FILE_ENTRIES.flatMap((id) => fileItems.filter((item) => item.id === id)),
    ...(storedWorks.length > 0
      ? [separator('sep-works'), header('hdr-works', t('topbar.group.stored_works', '浏览器中的作品')), ...storedWorks]
      : []),
    separator('sep-tools'),
    {
      id: languageCommand,
      commandId: languageCommand,
      label: lang === 'zh' ? '语言 / Language' : 'Language / 语言',
      hint: lang === 'zh' ? '简体中文 (切 EN)' : 'English (切 中文)',
    },
    separator('sep-view'),
    header('hdr-view', t('topbar.group.view', '视图')),
    {
      id: TOGGLE_CONSOLE_ID,
      label: t('topbar.view.console', '控制台'),
      hint: options.consoleChord,
      checked: options.consoleVisible,
    },
    separator('sep-settings'),
    {
      id: 'builtin.menu.settings.open',
      commandId: 'builtin.menu.settings.open',
      label: t('topbar.settings.open', '设置…'),
      hint: options.settingsChord,
    },
    ...(resetHints.length > 0
      ? [separator('sep-about'), header('hdr-about', t('topbar.about.header', '关于与支持')), ...resetHints]
      : []),
    ...(extensionItems.length > 0
      ? [
          separator('sep-extensions'),
          header('hdr-extensions', t('left_sidebar.extensions.section_title', '扩展')),
          ...extensionItems,
        ]
      : []),
  ];
}

const header = (id: string, label: string): MenuEntry => ({ id, label, header: true });
const separator = (id: string): MenuEntry => ({ id, separator: true });
