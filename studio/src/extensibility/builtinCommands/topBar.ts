/*
 * Registers the commands of the top bar's menus. A table pairs the end of each command id with the
 * name of a handler, and registration turns every pair into a command. The handler is looked up by
 * that name only when the command runs.
 */
import { getTopBarCommandHandlers, type TopBarCommandHandlers } from '../handlers.ts';
import type { CommandRegistry } from '../registries/index.ts';

/** Which handler serves which command; the ids begin with "builtin.menu.". */
const MENU_COMMANDS = {
  'file.openFolder': 'openFolder',
  'file.closeProject': 'closeProject',
  'file.revealProjectFolder': 'revealProjectFolder',
  'file.newWindow': 'newWindow',
  'file.openPloq': 'openPloq',
  'edit.recycleBin': 'recycleBin',
  'run.downloadPloq': 'downloadPloq',
  'run.exportBuildDist': 'exportBuildDist',
  'run.packageAndroid': 'packageAndroid',
  'run.clearProject': 'clearProject',
  'language.setZh': 'setLangZh',
  'language.setEn': 'setLangEn',
  'settings.shortcuts': 'shortcuts',
  'settings.mcpConfig': 'mcpConfig',
  'settings.canvasAssetKeys': 'canvasAssetKeys',
  'settings.performance': 'performance',
  'settings.open': 'openSettings',
  'settings.draftsLocation': 'changeDraftsLocation',
  'help.about': 'about',
  'help.extensionDocs': 'extensionDocs',
  'help.extensionApiReference': 'extensionApiReference',
  'help.uiComponentsGallery': 'uiComponentsGallery',
  'help.openLogFolder': 'openLogFolder',
  'help.resetOnboarding': 'resetOnboarding',
} satisfies Record<string, keyof TopBarCommandHandlers>;

export function registerBuiltinMenuCommands(registry: CommandRegistry): void {
  // `satisfies` keeps the exact names as types, so `handler` can index the handlers without a
  // cast.
  for (const [name, handler] of Object.entries(MENU_COMMANDS)) {
    // For example, `builtin.menu.language.setZh` calls `setLangZh` without arguments, or does
    // nothing while that handler is absent.
    registry.register({ id: `builtin.menu.${name}`, run: () => getTopBarCommandHandlers()[handler]?.() });
  }
}
