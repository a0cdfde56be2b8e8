import type { CommandRegistry } from '#studio/registries/commands.ts';
import { getTopBarCommandHandlers, type TopBarCommandHandlers } from '#studio/registries/handlers.ts';

/** The handler of each menu command. */
const MENU_COMMANDS = {
  'builtin.menu.file.openFolder': 'openFolder',
  'builtin.menu.file.closeProject': 'closeProject',
  'builtin.menu.file.revealProjectFolder': 'revealProjectFolder',
  'builtin.menu.file.newWindow': 'newWindow',
  'builtin.menu.file.openPloq': 'openPloq',
  'builtin.menu.edit.recycleBin': 'recycleBin',
  'builtin.menu.run.downloadPloq': 'downloadPloq',
  'builtin.menu.run.exportBuildDist': 'exportBuildDist',
  'builtin.menu.run.packageAndroid': 'packageAndroid',
  'builtin.menu.run.clearProject': 'clearProject',
  'builtin.menu.language.setZh': 'setLangZh',
  'builtin.menu.language.setEn': 'setLangEn',
  'builtin.menu.settings.shortcuts': 'shortcuts',
  'builtin.menu.settings.mcpConfig': 'mcpConfig',
  'builtin.menu.settings.canvasAssetKeys': 'canvasAssetKeys',
  'builtin.menu.settings.performance': 'performance',
  'builtin.menu.settings.open': 'openSettings',
  'builtin.menu.settings.draftsLocation': 'changeDraftsLocation',
  'builtin.menu.help.about': 'about',
  'builtin.menu.help.extensionDocs': 'extensionDocs',
  'builtin.menu.help.extensionApiReference': 'extensionApiReference',
  'builtin.menu.help.uiComponentsGallery': 'uiComponentsGallery',
  'builtin.menu.help.openLogFolder': 'openLogFolder',
  'builtin.menu.help.resetOnboarding': 'resetOnboarding',
} satisfies Record<string, keyof TopBarCommandHandlers>;

export function registerBuiltinMenuCommands(registry: CommandRegistry): void {
  for (const [id, handler] of Object.entries(MENU_COMMANDS)) {
    registry.register({ id, run: () => getTopBarCommandHandlers()[handler]?.() });
  }
}
