/*
 * Lays out the top bar and joins its parts to the command and dialog registries. One list of menu
 * entries is built per render and given to both the menu button and the command palette, and both
 * send the picked id to the same handler. That handler toggles the console, runs the entry's own
 * function or executes its command. The bar also owns the palette's open state and the hidden file
 * input through which a work is picked.
 */
import { ChevronLeft, Menu, Search } from 'lucide-react';
import { useRef, useState } from 'react';
import type { PloqSnapshot } from '#schema';
import { appLogoUrl } from '#studio/components/appLogo.ts';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { commandRegistry, dialogRegistry, menuRegistry } from '#studio/registries/registries.ts';
import { useRegistry } from '#studio/registries/Registry.ts';
import { useShortcut, useShortcutLabel } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { CloudDraftBadge } from './CloudDraftBadge.tsx';
import { CommandPalette } from './CommandPalette.tsx';
import { ExportMenuButton } from './ExportMenuButton.tsx';
import { McpButton } from './McpButton.tsx';
import { MenuButton } from './MenuButton.tsx';
import { buildUnifiedSettingsItems, TOGGLE_CONSOLE_ID } from './menuEntries.ts';
import { ProjectTitleEditor } from './ProjectTitleEditor.tsx';
import { useStoredWorks } from './storedWorks.ts';
import { type TopBarCommandsInput, useTopBarCommands } from './topBarCommands.ts';
import { UpdateButton } from './UpdateButton.tsx';
import { UserMenu } from './UserMenu.tsx';
import { useWindowButtonsRoom } from './windowFrame.ts';
import { WorkScreensMenu } from './WorkScreensMenu.tsx';

/**
 * Takes what the bar's commands need, except the file input's ref, which the bar creates itself.
 */
export interface TopBarProps extends Omit<TopBarCommandsInput, 'fileInputRef'> {
  projectName: string;
  onRenameProject?: (title: string) => void;
  /**
   * Null disables the menu of the work's screens. It is also handed to the desktop packaging
   * dialog.
   */
  snapshot: PloqSnapshot | null;
  /** Whether the work compiles for players. */
  hasResult: boolean;
  /** Whether a work is being read in a plain browser. */
  loading: boolean;
  consoleVisible?: boolean;
  onToggleConsole: () => void;
  onPickPloq: (file: File) => void;
  onOpenStoredWork: (bundleId: string) => void;
}

/** The bar for everything about the work as a whole, and the title bar of windows to which the system adds none. */
export function TopBar({ consoleVisible = false, ...props }: TopBarProps) {
  const { projectName, projectRoot, snapshot, hasResult, loading, currentChapterUnitId, onRenameProject } = props;
  const { t, lang } = useLanguage();
  const desktopMode = isDesktopRuntime();
  // Becomes the header's right padding, which keeps the bar's content out from under the window
  // buttons.
  const buttonsRoom = useWindowButtonsRoom();
  const fileInputRef = useRef<HTMLInputElement>(null);
  // The commands get the ref, as the input is hidden and has no visible control of its own in the
  // bar.
  useTopBarCommands({ ...props, fileInputRef });

  const [isPaletteOpen, setIsPaletteOpen] = useState(false);
  // The shortcut also closes an open palette, while the button in the bar only opens it. The
  // updater form makes it flip the current state, not the one of an older render.
  useShortcut('app.commandPalette', () => setIsPaletteOpen((isOpen) => !isOpen));
  const paletteChord = useShortcutLabel('app.commandPalette');

  const menus = useRegistry(menuRegistry);
  const commands = useRegistry(commandRegistry);
  // The same context selects the menu entries and is passed to the command that runs, so both go
  // by the values of one render.
  const context = { desktopMode, loading, projectRoot, currentChapterUnitId, hasResult, lang };
  // The extension entries are collected from six menus, and only ids that start with "ext." are
  // kept: "ext.demo" stays and "demo.ext" doesn't. The hooks for stored works and shortcut labels
  // are called inside this argument, so the call has to run on every render and can't be moved
  // behind a condition.
  const menuItems = buildUnifiedSettingsItems({
    fileItems: menus.getItemsFor('file', t, context),
    helpItems: menus.getItemsFor('help', t, context),
    storedWorks: useStoredWorks(props.onOpenStoredWork),
    extensionItems: ['file', 'edit', 'run', 'language', 'settings', 'help']
      .flatMap((menuId) => menus.getItemsFor(menuId, t, context))
      .filter(({ id }) => id.startsWith('ext.')),
    lang,
    t,
    consoleVisible,
    consoleChord: useShortcutLabel('view.toggleConsole'),
    settingsChord: useShortcutLabel('app.settings'),
  });
  // The console entry is caught first, because its action is a prop of the bar. Other ids are
  // looked up in this render's entries, and an unknown one does nothing. An entry can have a
  // function, a command or both, and the function runs first.
  const handlePickUnified = (id: string) => {
    if (id === TOGGLE_CONSOLE_ID) return props.onToggleConsole();
    const { commandId, run } = menuItems.find((item) => item.id === id) ?? {};
    run?.();
    // Commands run asynchronously, so a failure arrives here as a rejection and is shown as an
    // error notice.
    if (commandId) commands.execute(commandId, context).catch((error: Error) => void notify('error', error));
  };

  // The dialog gets the project and snapshot of the current render along with the chosen platform.
  // Nothing waits for its result.
  const packageDesktop = (platform: 'win32' | 'darwin') =>
    void dialogRegistry.open('builtin.dialog.desktopPackage', { projectRoot, snapshot, platform });

  // The home and update buttons appear on the desktop only. The title editor needs a rename
  // callback and the cloud badge a project folder, so each can be absent on its own. The palette
  // stands outside the header, beside it.
  return (
    <>
      <header className="top-bar" style={{ paddingRight: buttonsRoom }}>
        <div className="top-bar-group min-w-0 overflow-x-clip">
          {desktopMode && (
            <StudioButton
              variant="ghost"
              size="compact"
              title={t('topbar.home_tooltip', '返回开始页（已自动保存草稿）')}
              onClick={props.onCloseProject}
            >
              <ChevronLeft />
              {t('topbar.home', '首页')}
            </StudioButton>
          )}
          <span className="top-bar-brand">
            <img src={appLogoUrl} alt="Vantoro.AI Studio" draggable={false} />
            <span>Vantoro.AI Studio</span>
          </span>
          {onRenameProject && <ProjectTitleEditor value={projectName} onCommit={onRenameProject} />}
          {projectRoot && <CloudDraftBadge projectRoot={projectRoot} />}
          <WorkScreensMenu disabled={!snapshot} />
        </div>
        <div className="top-bar-group ml-auto flex-none">
          {desktopMode && <UpdateButton />}
          <StudioButton
            variant="ghost"
            size="compact"
            title={t('topbar.command_palette', '命令面板')}
            onClick={() => setIsPaletteOpen(true)}
          >
            <Search />
            {paletteChord.replaceAll(' + ', ' ')}
          </StudioButton>
          <McpButton projectRoot={projectRoot} />
          <UserMenu />
          <ExportMenuButton
            hasResult={hasResult}
            desktopMode={desktopMode}
            onExportWeb={props.onExportBuildDist}
            onExportDesktop={packageDesktop}
            onPackageAndroid={props.onPackageAndroid}
            onExportPloq={props.onDownloadPloq}
          />
          <span data-hint-anchor="topbar-menu-trigger" className="flex">
            <MenuButton
              title={t('topbar.menu_title', '菜单')}
              icon={<Menu />}
              showChevron={false}
              align="end"
              items={menuItems}
              onPick={handlePickUnified}
            />
          </span>
        </div>
        <input
          ref={fileInputRef}
          type="file"
          hidden
          accept=".ploq,application/zip,application/x-zip-compressed"
          onChange={({ currentTarget: input }) => {
            // Taken before the input is emptied, since that also clears its file list. There is no
            // file when nothing was chosen.
            const file = input.files?.[0];
            if (file) props.onPickPloq(file);
            // Empties the input, so that the same file can be chosen again.
            input.value = '';
          }}
        />
      </header>
      <CommandPalette
        open={isPaletteOpen}
        items={menuItems}
        onPick={handlePickUnified}
        onClose={() => setIsPaletteOpen(false)}
      />
    </>
  );
}
