/** Starts, reloads and stops extensions: the installed ones, and those that are written inside the open project. */
import { notify } from '#studio/components/notice.tsx';
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { translate } from '#studio/i18n/language.tsx';
import type { InstalledExtension } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { hasRuntimeManifest } from '#studio/state/files/assetFiles.ts';
import type * as compilerModule from '../compile/index.ts';
import { activateExtension, deactivateExtension, reloadExtension, whileUntouched } from '../host/activation.ts';
import { forgetHang, HAS_HUNG, hasHung } from '../host/hangs.ts';
import {
  AWAITING_YES,
  extensionDisplayName,
  getExtensionActivationError,
  rememberExtensionName,
  reportExtensionFailure,
  setExtensionActivationError,
} from '../host/status.ts';
import {
  awaitsYes,
  folderName,
  grantDevExtensionConsent,
  inCompileOrder,
  inCompileOrderForAuthor,
} from '../workspace/consent.ts';
import { forgetProjectDevExtensions, knownDevExtensionIdsByProject } from '../workspace/devState.ts';
import { getRuntimeExtensionWorkspaceContext } from '../workspace/registry.ts';
import { type DevExtension, hasSourcesOf, listDevExtensions } from './devExtensions.ts';
import { loadRuntimeDev, loadRuntimeInstalled } from './runtimeExtensions.ts';

/** Returns false once the window shows another work. */
type StillCurrent = () => boolean;
type Run = typeof activateExtension;
type Compilers = typeof compilerModule;

const INSTALLED = 'installed';

/** Lists the installed extensions. A runtime extension is `enabled` if the open work plays its installed version. */
export async function listInstalledExtensions(): Promise<InstalledExtension[]> {
  const items = (await globalThis.vantoroDesktop?.extensions.list()) ?? [];
  const records = getRuntimeExtensionWorkspaceContext()?.getSnapshot().runtimeExtensions ?? [];
  const isPlayed = (id: string) =>
    records.some((record) => record.id === id && record.enabled && record.source.channel === 'installed');
  return items.map((item) => {
    const { id } = item.manifest;
    return { ...item, enabled: hasRuntimeManifest(item.manifest) ? isPlayed(id) : item.enabled && !hasHung(id) };
  });
}

/** Bundles and runs an extension. If it was switched off while it was being bundled, it stays off. */
async function runEditorExtension(id: string, bundle: (compilers: Compilers) => Promise<string>, run: Run) {
  const isWanted = whileUntouched(id);
  const sourceText = await bundle(await import('../compile/index.ts'));
  if (isWanted()) await run(id, sourceText);
}

/** Runs a reload that the author waits for. It rejects if any step fails, including the extension's own `activate`. */
async function reportingFailure(id: string, reload: () => Promise<void>): Promise<void> {
  forgetHang(id);
  await reload().catch((error: unknown) => setExtensionActivationError(id, error));
  const failure = getExtensionActivationError(id);
  if (failure !== undefined) throw new Error(failure);
}

// Installed extensions

/** The editor extensions that this window has started from the user's store. */
const startedFromStore = new Set<string>();

function runInstalledEditorExtension(id: string, main: string, run: Run): Promise<void> {
  startedFromStore.add(id);
  return inCompileOrder(INSTALLED, () =>
    runEditorExtension(id, (compilers) => compilers.bundleInstalledExtension(id, main), run),
  );
}

/** Activates the installed editor extensions that are on, or those of them whose ids `only` lists. */
export async function activateInstalledExtensions(only?: readonly string[]): Promise<void> {
  if (only?.length === 0) return;
  for (const { manifest, enabled } of await listInstalledExtensions()) {
    if (hasRuntimeManifest(manifest) || only?.includes(manifest.id) === false) continue;
    rememberExtensionName(manifest.id, manifest.name);
    if (hasHung(manifest.id)) tellNotRun(manifest.id, HAS_HUNG);
    if (!enabled) continue;
    await runInstalledEditorExtension(manifest.id, manifest.main, activateExtension).catch((error: unknown) =>
      reportExtensionFailure(manifest.id, 'building', error),
    );
  }
}

/** Applies what another window has installed, switched or removed. Extensions that run from a project's folder stay. */
export async function followInstalledExtensions(): Promise<void> {
  const wanted = (await listInstalledExtensions()).flatMap(({ manifest, enabled }) => (enabled ? manifest.id : []));
  const isDeveloped = (id: string) => [...knownDevExtensionIdsByProject.values()].some((ids) => ids.has(id));
  for (const id of startedFromStore) {
    if (wanted.includes(id)) continue;
    startedFromStore.delete(id);
    if (!isDeveloped(id)) deactivateExtension(id);
  }
  await activateInstalledExtensions(wanted.filter((id) => !startedFromStore.has(id) && !isDeveloped(id)));
  await followPlayedVersions();
}

/**
 * Compiles extensions again whose installed version or folder differs from what the open work plays. Leaves out those
 * whose last compile failed.
 */
export async function followPlayedVersions(): Promise<void> {
  const context = getRuntimeExtensionWorkspaceContext();
  const records = context?.getSnapshot().runtimeExtensions ?? [];
  if (!context || records.length === 0) return;
  const find = (id: string) =>
    getExtensionActivationError(id) === undefined ? records.find((record) => record.id === id) : undefined;
  for (const { manifest, enabled } of await listInstalledExtensions()) {
    const played = enabled && find(manifest.id);
    if (played && played.version !== manifest.version)
      await Promise.allSettled([reloadInstalledExtension(manifest.id)]);
  }
  const { projectRoot } = context;
  for (const item of await listDevExtensions(projectRoot)) {
    const played = item.isFollowed && find(item.manifest.id);
    if (played && !(await hasSourcesOf(projectRoot, item.folderPath, played))) await startDeveloped(projectRoot, item);
  }
}

/** Compiles the installed extensions that the open work plays and mounts, since newer versions may be there by now. */
export async function activateProjectInstalledRuntimeExtensions(isCurrent: StillCurrent = () => true): Promise<void> {
  const context = getRuntimeExtensionWorkspaceContext();
  if (!context?.projectRoot) return;
  const isMounted = (id: string) =>
    context
      .getSnapshot()
      .runtimeExtensions?.some((record) => record.id === id && record.bindings.some(({ enabled }) => enabled));
  for (const { manifest, enabled } of await listInstalledExtensions()) {
    if (!isCurrent()) return;
    if (!enabled || !hasRuntimeManifest(manifest) || !isMounted(manifest.id)) continue;
    rememberExtensionName(manifest.id, manifest.name);
    // An extension that is uninstalled during its compile hasn't failed.
    const isWanted = whileUntouched(manifest.id);
    await loadRuntimeInstalled(manifest, context).catch((error: unknown) => {
      if (isCurrent() && isWanted()) setExtensionActivationError(manifest.id, error);
    });
  }
}

export const reloadInstalledExtension = (id: string): Promise<void> =>
  reportingFailure(id, async () => {
    const manifest = (await listInstalledExtensions()).find((item) => item.manifest.id === id)?.manifest;
    rememberExtensionName(id, manifest?.name);
    if (manifest && hasRuntimeManifest(manifest)) {
      // Waits for the project's compiles, so that the version asked for last stays in the work.
      const projectRoot = getRuntimeExtensionWorkspaceContext()?.projectRoot ?? '';
      await inCompileOrder(projectRoot, () => loadRuntimeInstalled(manifest));
    } else await runInstalledEditorExtension(id, manifest?.main ?? 'index.js', reloadExtension);
  });

// Extensions under development

/** Remembers an extension that the project has started, so that it is deactivated with the project. */
export function trackDevExtension(projectRoot: string, { id, name }: DevExtension['manifest']): void {
  rememberExtensionName(id, name);
  knownDevExtensionIdsByProject.set(projectRoot, new Set(knownDevExtensionIdsByProject.get(projectRoot)).add(id));
}

async function loadDevExtension(projectRoot: string, item: DevExtension, run: Run): Promise<void> {
  trackDevExtension(projectRoot, item.manifest);
  if (await awaitsYes(projectRoot, item.folderPath)) return tellNotRun(item.manifest.id, AWAITING_YES);
  if (hasRuntimeManifest(item.manifest)) return loadRuntimeDev(item);
  return runEditorExtension(item.manifest.id, (compilers) => compilers.bundleDevExtension(item), run);
}

/** Notes why an extension wasn't run. The log gets it only once, however many files a tool goes on to write. */
function tellNotRun(id: string, reason: string): void {
  if (getExtensionActivationError(id) === reason) return;
  setExtensionActivationError(id, reason);
  const values = { name: extensionDisplayName(id), reason: errorText(reason) };
  pushLog('info', translate('extensions.log.waiting', '[扩展] {name}：{reason}', values));
}

/** Loads one extension when its turn comes, unless the project has been closed by then. */
const loadInTurn = (
  projectRoot: string,
  item: DevExtension,
  run: Run,
  inTurn: typeof inCompileOrderForAuthor = inCompileOrder,
) =>
  inTurn(projectRoot, async () => {
    if (getRuntimeExtensionWorkspaceContext()?.projectRoot === projectRoot)
      await loadDevExtension(projectRoot, item, run);
  });

/** Reloads an extension that the author clicked, which is also the author's consent to its code. */
export const reloadDevExtension = (item: DevExtension): Promise<void> =>
  reportingFailure(item.manifest.id, async () => {
    const projectRoot = getRuntimeExtensionWorkspaceContext()?.projectRoot;
    if (!projectRoot) throw new Error('请先打开作品');
    await grantDevExtensionConsent(projectRoot, item.folderPath, item.manifest);
    await loadInTurn(projectRoot, item, reloadExtension, inCompileOrderForAuthor);
  });

/** Stops an extension, and starts another that has the same id and is still on. */
export async function stopExtension(id: string): Promise<void> {
  deactivateExtension(id);
  const projectRoot = getRuntimeExtensionWorkspaceContext()?.projectRoot;
  const devItems = projectRoot ? await listDevExtensions(projectRoot) : [];
  const developed = devItems.find(({ manifest, enabled }) => enabled && manifest.id === id);
  if (!projectRoot || !developed) await activateInstalledExtensions([id]);
  else if (developed.isFollowed) await startDeveloped(projectRoot, developed);
}

const startDeveloped = (projectRoot: string, item: DevExtension) =>
  loadInTurn(projectRoot, item, activateExtension).catch((error: unknown) => reportDevFailure(item, error));

function reportDevFailure({ manifest }: DevExtension, error: unknown): void {
  // For a runtime extension the compile has logged the failure already.
  if (hasRuntimeManifest(manifest)) setExtensionActivationError(manifest.id, error);
  else reportExtensionFailure(manifest.id, 'building', error);
}

export const activateDevExtensions = (projectRoot: string, isCurrent: StillCurrent = () => true): Promise<void> =>
  loadEnabledDevExtensions(projectRoot, activateExtension, isCurrent);

export const reloadAllEnabledDevExtensions = (
  projectRoot: string,
  isCurrent: StillCurrent = () => true,
): Promise<void> => loadEnabledDevExtensions(projectRoot, reloadExtension, isCurrent);

/**
 * Logs a manifest that can't be read. The extension is missing from the list, so the author would learn of it nowhere
 * else.
 */
const tellUnreadable = (path: string): void =>
  pushLog(
    'error',
    translate(
      'extensions.log.manifest_unreadable',
      '[扩展] 没有加载 extensions-dev/{path}：清单必须是合法的 JSON，并写有 id',
      { path },
    ),
  );

function loadEnabledDevExtensions(projectRoot: string, run: Run, isCurrent: StillCurrent): Promise<void> {
  return inCompileOrder(projectRoot, async () => {
    const items = await listDevExtensions(projectRoot, tellUnreadable);
    if (!isCurrent()) return;
    // Stops extensions whose folder is gone, and editor extensions that are off.
    const staying = items.filter((item) => item.isFollowed || hasRuntimeManifest(item.manifest));
    const gone = reconcileVanishedDevExtensions(projectRoot, new Set(staying.map(({ manifest }) => manifest.id)));
    gone.forEach((id) => tellIfPlayed(id, items));
    // If an editor extension with the same id is installed and on, it runs instead from now on.
    await activateInstalledExtensions(gone);
    for (const item of items) {
      if (!isCurrent()) return;
      const { id, name } = item.manifest;
      rememberExtensionName(id, name);
      if (!hasRuntimeManifest(item.manifest) && hasHung(id)) tellNotRun(id, HAS_HUNG);
      else if (run === activateExtension && !item.enabled && !hasRuntimeManifest(item.manifest)) {
        pushLog(
          'info',
          translate(
            'left_sidebar.extensions.not_run',
            '[扩展] 作品内的编辑器扩展「{name}」未运行：在扩展面板勾选「启用」后才会运行',
            { name: extensionDisplayName(id) },
          ),
        );
      }
      if (!item.isFollowed) continue;
      await loadDevExtension(projectRoot, item, run).catch((error: unknown) => {
        if (isCurrent()) reportDevFailure(item, error);
      });
    }
  });
}

/** Stops the extensions that this project has started and that aren't in `currentIds`. Returns their ids. */
function reconcileVanishedDevExtensions(projectRoot: string, currentIds: ReadonlySet<string>): string[] {
  // Ids that the project hasn't started may be those of installed extensions, which must go on running.
  const known = knownDevExtensionIdsByProject.get(projectRoot) ?? new Set();
  const vanished = [...known].filter((id) => !currentIds.has(id));
  for (const id of vanished) {
    deactivateExtension(id);
    known.delete(id);
  }
  return vanished;
}

/**
 * Tells the author that a deleted folder will come back: the work still contains the runtime extension, and restores
 * the folder when it is opened. Says nothing when the folder is still there and only its extension has another id.
 */
function tellIfPlayed(id: string, items: readonly DevExtension[]): void {
  const records = getRuntimeExtensionWorkspaceContext()?.getSnapshot().runtimeExtensions ?? [];
  const { source } = records.find((record) => record.id === id) ?? {};
  const isFolderOf = ({ folderPath }: DevExtension) => folderName(folderPath) === folderName(source?.directory ?? '');
  if (!source || source.channel === 'installed' || items.some(isFolderOf)) return;
  notify(
    'info',
    translate(
      'left_sidebar.extensions.folder_gone',
      '「{name}」的文件夹已删除，但作品里仍有它，下次打开作品时文件夹会恢复。要彻底删除，请到「扩展 → 已安装」',
      { name: extensionDisplayName(id) },
    ),
    { id: `extension-folder:${id}` },
  );
}

/** Stops all extensions of a project at once, before those of the next work are started. Returns their ids. */
export function retireDevExtensions(projectRoot: string): string[] {
  const ids = reconcileVanishedDevExtensions(projectRoot, new Set());
  forgetProjectDevExtensions(projectRoot);
  return ids;
}
