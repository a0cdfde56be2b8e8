/** What the rows of the installed tab do. Failures are thrown, except those of an activation, which the row's badge shows. */
import { notify } from '#studio/components/notice.tsx';
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import type { DevExtensionItem, DevExtensionManifest } from '#studio/extensibility/lifecycle/devExtensions.ts';
import {
  reloadDevExtension,
  reloadInstalledExtension,
  stopExtension,
} from '#studio/extensibility/lifecycle/lifecycle.ts';
import { setDevExtensionEnabled } from '#studio/extensibility/workspace/devState.ts';
import { getRuntimeExtensionWorkspaceContext } from '#studio/extensibility/workspace/registry.ts';
import { translate, type TranslateFn } from '#studio/i18n/language.tsx';
import { getExtensionsBridge, type InstalledExtension } from '#studio/platform/desktopBridge.ts';
import * as RuntimeExtensionService from '#studio/player-extensibility/mounts/runtimeExtensionService.ts';
import { triggerSimulatorReload } from '#studio/registries/signals/simulator.ts';
import type { ListedExtension } from '../useExtensionLists.ts';

export async function switchInstalledExtension({ manifest }: InstalledExtension, enabled: boolean, t: TranslateFn) {
  const switchInWork = bindToWork(manifest, t);
  await getExtensionsBridge().setEnabled(manifest.id, enabled);
  switchInWork(enabled);
  if (enabled) await Promise.allSettled([reloadInstalledExtension(manifest.id)]);
  else await withdraw(manifest, (name) => translate('extensions.log.off', '[扩展] 已停用 {name}', { name }));
  triggerSimulatorReload();
}

export async function switchDevExtension(
  projectRoot: string,
  item: DevExtensionItem,
  enabled: boolean,
  t: TranslateFn,
) {
  const switchInWork = bindToWork(item.manifest, t);
  await setDevExtensionEnabled(projectRoot, item.manifest.id, enabled);
  switchInWork(enabled);
  if (enabled) await Promise.allSettled([reloadDevExtension({ ...item, enabled })]);
  else
    await withdraw(item.manifest, (name) =>
      translate('extensions.log.off_in_work', '[扩展] 已停用（工程内） {name}', { name }),
    );
  triggerSimulatorReload();
}

/** Switches the copy of the extension that the work carries: the work that is open now, also if the call comes later. */
function bindToWork({ id, name = id }: DevExtensionManifest, t: TranslateFn) {
  const context = getRuntimeExtensionWorkspaceContext();
  return (enabled: boolean) => {
    try {
      if (!context?.getSnapshot().runtimeExtensions?.some((extension) => extension.id === id)) return;
      const n = RuntimeExtensionService.setArtifactEnabled(id, enabled, context).replacedBindings.length;
      if (n === 0) return;
      const text = '已启用「{name}」，并替换了 {n} 个占用同一槽位的挂载；原绑定与配置仍保留，可在渲染来源里切回';
      notify('warning', t('left_sidebar.extensions.reenable_conflict', text, { name, n }));
    } catch (error) {
      notify('error', error as Error);
    }
  };
}

/** A work that has compiled the extension keeps its copy. */
export async function uninstallExtension({ manifest }: InstalledExtension) {
  await getExtensionsBridge().uninstall(manifest.id);
  await withdraw(manifest, (name) => translate('extensions.log.uninstalled', '[扩展] 已卸载 {name}', { name }));
  triggerSimulatorReload();
}

async function withdraw({ id, name = id }: DevExtensionManifest, tell: (name: string) => string) {
  pushLog('info', tell(name));
  await stopExtension(id);
}

/** Numbers the whole list anew: two neighbours may have the same number. */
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
