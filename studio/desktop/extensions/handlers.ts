/*
 * Connects the pages' extension channels with the functions that do the work. One `ExtensionStore`
 * in the user data folder is shared by the handlers that install, change and read extensions, and
 * downloads and uploads share one `storageFetch`. The handlers mostly pass on the page's arguments
 * and return the result; those that build a package first put a given output folder through the
 * write guard. The last channel reads a project's source versions and needs no store.
 */
import { say } from '../language.ts';
import { storageFetch } from '../backend/objectStorage.ts';
import { README_FILE } from '../bridge/extensions.ts';
import type { WriteGuard } from '../project/writeGuard.ts';
import type { DesktopRuntime } from '../runtime/index.ts';
import * as packages from './packages.ts';
import { readInstalledSourceDirectory, readInstalledSourceFile } from './sourceReader.ts';
import { readSourceVersions } from './sourceVersions.ts';
import { ExtensionStore } from './store.ts';

export function registerExtensionsFsHandlers({ app, channels, system }: DesktopRuntime, guard: WriteGuard): void {
  const store = new ExtensionStore(app.userDataFolder);
  const storage = storageFetch(app);
  // Packaging writes to the path that this yields, so it must be awaited first. If the guard
  // rejects, no package is built.
  const writable = (outputDir: string) => guard.assertWritableProjectPath(outputDir, '扩展打包目录');

  channels.handle('extensions:list', () => store.listInstalledExtensions());
  channels.handle('extensions:pick-zip-file', async (owner) => {
    const title = say('选择扩展 zip 包（需包含 manifest.json）');
    // Takes the first file of the list, or null when the list is empty.
    return (await system.chooseFiles({ title, extensions: ['zip'], filterName: 'Extension zip', owner }))[0] ?? null;
  });
  channels.handle('extensions:install-from-zip', (_, zipPath) => store.installExtensionFromZip(zipPath));
  // `url` and `sha256` come after the spread, so fields of the same name in `options` can't
  // replace them.
  channels.handle('extensions:install-from-url', (_, url, sha256, options) =>
    packages.installExtensionFromUrl(store, { ...options, url, sha256 }, storage),
  );
  channels.handle('extensions:upload-package', (_, request) => packages.uploadExtensionPackage(request, storage));
  channels.handle('extensions:uninstall', (_, id) => store.uninstallExtension(id));
  channels.handle('extensions:set-enabled', (_, id, enabled) => store.setExtensionEnabled(id, enabled));
  channels.handle('extensions:set-order', (_, id, order) => store.setExtensionOrder(id, order));
  channels.handle('extensions:read-readme', (_, id) => store.readExtensionFile(id, README_FILE));
  channels.handle('extensions:read-main-source', (_, id) => store.readExtensionMainSource(id));
  channels.handle('extensions:read-file', (_, id, path) => store.readExtensionFile(id, path));
  channels.handle('extensions:read-dir', (_, id, path) => readInstalledSourceDirectory(store.root, id, path));
  // The page gets the bytes as base64 text, about a third longer than the file.
  channels.handle('extensions:read-binary-file', async (_, id, path) =>
    (await readInstalledSourceFile(store.root, id, path)).toString('base64'),
  );
  channels.handle('extensions:package-dev-extension', async (_, extensionDir, outputDir) =>
    packages.packageDevExtensionToZip(extensionDir, await writable(outputDir)),
  );
  // Without an output folder there is nothing for the guard to check, and
  // `packageInstalledExtensionToZip` falls back to a temporary folder.
  channels.handle('extensions:package-installed', async (_, id, outputDir) =>
    packages.packageInstalledExtensionToZip(store, id, outputDir && (await writable(outputDir))),
  );
  channels.handle('extensions:package-digest', (_, zipPath) => packages.readExtensionPackageDigest(zipPath));
  channels.handle('project:read-source-versions', (_, projectRoot) => readSourceVersions(projectRoot));
}
