/**
 * The actions of the rows in the installed tab. A failure is thrown, except for a failed activation: the row's badge
 * shows it.
 */
import type { PloqRuntimeExtension } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import {
  type DevExtension,
  type DevExtensionManifest,
  listDevExtensions,
} from '#studio/extensibility/lifecycle/devExtensions.ts';
import {
  reloadDevExtension,
  reloadInstalledExtension,
  stopExtension,
} from '#studio/extensibility/lifecycle/lifecycle.ts';
import { inCompileOrderForAuthor, withdrawDevExtensionConsent } from '#studio/extensibility/workspace/consent.ts';
import { translate, type TranslateFn } from '#studio/i18n/language.tsx';
import { getExtensionsBridge, getProjectBridge, type InstalledExtension } from '#studio/platform/desktopBridge.ts';
import * as RuntimeExtensionService from '#studio/player-extensibility/mounts/runtimeExtensionService.ts';
import { triggerSimulatorReload } from '#studio/registries/signals/simulator.ts';
import { openDocument, type OpenWork } from '#studio/state/document/openWork.ts';
import { hasRuntimeManifest } from '#studio/state/files/assetFiles.ts';
import { isInstalledVersion } from '#studio/state/files/extensionSources.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import type { ListedExtension } from '../useExtensionLists.ts';

export const switchInstalledExtension = ({ manifest }: InstalledExtension, enabled: boolean, t: TranslateFn) =>
  switchExtension(manifest, enabled, t, {
    keep: () => getExtensionsBridge().setEnabled(manifest.id, enabled),
    load: () => reloadInstalledExtension(manifest.id),
    isCarried: isInstalledVersion,
    tellOff: (name) => translate('extensions.log.off', '[扩展] 已停用 {name}', { name }),
  });

export const switchDevExtension = (projectRoot: string, item: DevExtension, enabled: boolean, t: TranslateFn) =>
  switchExtension(item.manifest, enabled, t, {
    // Switching on stores nothing here, since `reloadDevExtension` records the author's consent.
    keep: async () => enabled || withdrawDevExtensionConsent(item.folderPath, item.manifest.id),
    load: () => reloadDevExtension(item),
    isCarried: async (record) => !(await isInstalledVersion(record)),
    tellOff: (name) => translate('extensions.log.off_in_work', '[扩展] 已停用（工程内） {name}', { name }),
  });

interface Version {
  /** Stores on this machine whether the extension is on. */
  keep: () => Promise<unknown>;
  load: () => Promise<void>;
  /** Whether the work's record holds this version's code: an installed and a project version may share an id. */
  isCarried: (record: PloqRuntimeExtension) => Promise<boolean>;
  tellOff: (name: string) => string;
}

async function switchExtension(manifest: DevExtensionManifest, enabled: boolean, t: TranslateFn, version: Version) {
  const { work } = openDocument;
  // A runtime extension is switched off only in the work, so that an undo switches it on again.
  if (enabled || !hasRuntimeManifest(manifest)) await version.keep();
  if (enabled) await Promise.allSettled([version.load()]);
  const record = findRecord(work, manifest.id);
  if (record && (await version.isCarried(record))) switchInWork(work, manifest, enabled, t);
  if (!enabled) await withdraw(manifest, version.tellOff);
  triggerSimulatorReload();
}

const findRecord = ({ current }: OpenWork, id: string) =>
  current?.runtimeExtensions?.find((record) => record.id === id);

const contextOf = (work: OpenWork) => createStudioExecutionContext(work, { caller: { source: 'ui' } });

/** Switches the work's record of an extension. Does nothing if the work was closed meanwhile. */
export function switchInWork(
  work: OpenWork,
  { id, name = id }: DevExtensionManifest,
  enabled: boolean,
  t: TranslateFn,
) {
  if (!findRecord(work, id)) return;
  const n = RuntimeExtensionService.setArtifactEnabled(id, enabled, contextOf(work)).replacedBindings.length;
  if (n === 0) return;
  const text = '已启用「{name}」，并替换了 {n} 个占用同一槽位的挂载；原绑定与配置仍保留，可在渲染来源里切回';
  notify('warning', t('left_sidebar.extensions.reenable_conflict', text, { name, n }));
}

/** Uninstalls an extension. A work that has compiled it keeps its copy. */
export async function uninstallExtension({ manifest }: InstalledExtension) {
  await getExtensionsBridge().uninstall(manifest.id);
  await withdraw(manifest, (name) => translate('extensions.log.uninstalled', '[扩展] 已卸载 {name}', { name }));
  triggerSimulatorReload();
}

/**
 * Deletes an extension's folder. Also removes the work's record if the next opening would restore the folder from it.
 */
export async function deleteDevExtension(projectRoot: string, { manifest, folderPath }: DevExtension) {
  const { work } = openDocument;
  // Waits for a running compile, which would put the extension into the work again.
  await inCompileOrderForAuthor(projectRoot, async () => {
    await getProjectBridge().deletePath(folderPath, projectRoot);
    const isInCopy = (await listDevExtensions(projectRoot)).some((other) => other.manifest.id === manifest.id);
    const record = findRecord(work, manifest.id);
    if (record && !isInCopy && !(await isInstalledVersion(record))) removeFromWork(work, manifest);
  });
  await withdraw(manifest, (name) => translate('extensions.log.deleted', '[扩展] 已删除 {name}', { name }));
  triggerSimulatorReload();
  // Saves at once: after a crash, the record in the saved work would restore the folder.
  await projectSaveController.flush(projectRoot);
}

export function removeFromWork(work: OpenWork, { id }: DevExtensionManifest): void {
  if (findRecord(work, id)) RuntimeExtensionService.remove(id, contextOf(work));
}

async function withdraw({ id, name = id }: DevExtensionManifest, tell: (name: string) => string) {
  pushLog('info', tell(name));
  await stopExtension(id);
}

/** Moves an extension up or down. The whole list is numbered anew, since two neighbours may have the same number. */
export async function moveExtension(
  items: readonly ListedExtension[],
  index: number,
  direction: -1 | 1,
  setOrder: (id: string, order: number) => Promise<unknown>,
) {
  const [moved, neighbour] = [items[index], items[index + direction]];
  if (!moved || !neighbour) return;
  const wanted = items.with(index, neighbour).with(index + direction, moved);
  for (const [order, { manifest }] of wanted.entries()) await setOrder(manifest.id, order);
}
