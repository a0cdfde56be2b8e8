import { createElement, lazy } from 'react';
import { CreditsLedgerDialog } from '#studio/auth/credits/CreditsLedgerDialog.tsx';
import { ConfirmDialog } from '#studio/components/dialog/ConfirmDialog.tsx';
import type { DialogRegistry } from '#studio/registries/dialogs.ts';
import { AboutDialog } from '#studio/settings/window/AboutDialog.tsx';
import { featurePanels } from '#studio/settings/window/panels.tsx';
import { PerformanceSettingsDialog } from '#studio/settings/window/PerformanceSettingsDialog.tsx';
import { RecycleBinDialog } from '#studio/settings/window/RecycleBinDialog.tsx';
import { SettingsWindow } from '#studio/settings/window/SettingsWindow.tsx';
import { UpdateNoticeDialog } from '#studio/settings/window/UpdateNoticeDialog.tsx';

const AutoExtractCoverDialog = lazy(async () => ({
  default: (await import('#studio/layout/media-dialogs/covers/AutoExtractCoverDialog.tsx')).AutoExtractCoverDialog,
}));
const TranscodeMediaDialog = lazy(async () => ({
  default: (await import('#studio/layout/media-dialogs/transcode/TranscodeMediaDialog.tsx')).TranscodeMediaDialog,
}));
const InteractionLayoutDialog = lazy(async () => ({
  default: (await import('#studio/layout/interaction-layout/InteractionLayoutDialog.tsx')).InteractionLayoutDialog,
}));
const AccountSecurityDialog = lazy(async () => ({
  default: (await import('#studio/auth/account-center/AccountSecurityDialog.tsx')).AccountSecurityDialog,
}));
const CanvasAssetKeysDialogForm = lazy(async () => ({
  default: (await import('#studio/layout/assets/cloud/keys/CanvasAssetKeysDialog.tsx')).CanvasAssetKeysDialogForm,
}));
const loadMcpSetup = () => import('#studio/mcp/setup/McpConfigDialog.tsx');
const McpConfigDialog = lazy(async () => ({ default: (await loadMcpSetup()).McpConfigDialog }));
const McpSettingsPanel = lazy(async () => ({ default: (await loadMcpSetup()).McpSettingsPanel }));
const loadExports = () => import('#studio/layout/export/index.ts');
const ExportProgressDialog = lazy(async () => ({ default: (await loadExports()).ExportProgressDialog }));
const AndroidPackageDialog = lazy(async () => ({ default: (await loadExports()).AndroidPackageDialog }));
const DesktopPackageDialog = lazy(async () => ({ default: (await loadExports()).DesktopPackageDialog }));
const loadHelp = () => import('#studio/layout/extension-help/index.ts');
const HelpExtensionDocsDialog = lazy(async () => ({ default: (await loadHelp()).HelpExtensionDocsDialog }));
const ExtensionApiReferenceDialog = lazy(async () => ({ default: (await loadHelp()).ExtensionApiReferenceDialog }));
const HelpUiComponentsDialog = lazy(async () => ({
  default: (await import('#studio/layout/extension-help/gallery/HelpUiComponentsDialog.tsx')).HelpUiComponentsDialog,
}));
const loadExtensionDetails = () => import('#studio/extensibility/dialogs/DetailDialogs.tsx');
const ExtensionDetailDialog = lazy(async () => ({ default: (await loadExtensionDetails()).ExtensionDetailDialog }));
const DevExtensionDetailDialog = lazy(async () => ({
  default: (await loadExtensionDetails()).DevExtensionDetailDialog,
}));
const CreateDevExtensionDialog = lazy(async () => ({
  default: (await import('#studio/extensibility/dialogs/CreateDevExtensionDialog.tsx')).CreateDevExtensionDialog,
}));
const ShortcutSettingsDialog = lazy(async () => ({
  default: (await import('#studio/settings/shortcuts/ShortcutSettingsDialog.tsx')).ShortcutSettingsDialog,
}));

/** The studio's own dialogs, which menus, commands and extensions open by their ids. */
export function registerBuiltinDialogs(registry: DialogRegistry): void {
  registry.register({ id: 'builtin.dialog.about', component: AboutDialog });
  registry.register({ id: 'builtin.dialog.confirm', component: ConfirmDialog });
  registry.register({ id: 'builtin.dialog.recycleBin', component: RecycleBinDialog });
  registry.register({ id: 'builtin.dialog.shortcutSettings', component: ShortcutSettingsDialog });
  registry.register({ id: 'builtin.dialog.updateNotice', component: UpdateNoticeDialog });
  registry.register({ id: 'builtin.dialog.creditsLedger', component: CreditsLedgerDialog });
  registry.register({ id: 'builtin.dialog.interactionLayout', component: InteractionLayoutDialog });
  registry.register({ id: 'builtin.dialog.extensionDetail', component: ExtensionDetailDialog });
  registry.register({ id: 'builtin.dialog.helpExtensionDocs', component: HelpExtensionDocsDialog });
  registry.register({ id: 'builtin.dialog.extensionApiReference', component: ExtensionApiReferenceDialog });
  registry.register({ id: 'builtin.dialog.helpUiComponents', component: HelpUiComponentsDialog });
  registry.register({ id: 'builtin.dialog.createDevExtension', component: CreateDevExtensionDialog });
  registry.register({ id: 'builtin.dialog.devExtensionDetail', component: DevExtensionDetailDialog });
  registry.register({ id: 'builtin.dialog.exportProgress', component: ExportProgressDialog });
  registry.register({ id: 'builtin.dialog.androidPackage', component: AndroidPackageDialog });
  registry.register({ id: 'builtin.dialog.desktopPackage', component: DesktopPackageDialog });
  registry.register({ id: 'builtin.dialog.transcodeMedia', component: TranscodeMediaDialog });
  registry.register({ id: 'builtin.dialog.autoExtractCover', component: AutoExtractCoverDialog });
  registry.register({ id: 'builtin.dialog.mcpConfig', component: McpConfigDialog });
  registry.register({ id: 'builtin.dialog.canvasAssetKeys', component: CanvasAssetKeysDialogForm });
  registry.register({ id: 'builtin.dialog.performance', component: PerformanceSettingsDialog });
  registry.register({ id: 'builtin.dialog.settings', component: SettingsWindow });
  registry.register({ id: 'builtin.dialog.accountCenter', component: AccountSecurityDialog });

  featurePanels.set('shortcuts', createElement(ShortcutSettingsDialog, { embedded: true, onCancel: () => undefined }));
  featurePanels.set('mcp', createElement(McpSettingsPanel));
  featurePanels.set('keys', createElement(CanvasAssetKeysDialogForm));
}
