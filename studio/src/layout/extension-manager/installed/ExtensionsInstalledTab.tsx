/*
 * Lists the extensions in up to four groups (in development, carried by the work alone, installed
 * and built in) and starts the actions on them. The lists come from the parent. An action on a row
 * goes through `act`, which locks the rows, reports a failure as a notice and reads the lists
 * again before unlocking. Deletions first pass through a confirm dialog, whose answer leads back
 * to `act`. Installing a zip takes a path of its own, because its error stays in the tab.
 */
import { Folder, FolderPlus, Trash2, Upload } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { createDevExtension, type DevExtension } from '#studio/extensibility/lifecycle/devExtensions.ts';
import { listInstalledExtensions, reloadInstalledExtension } from '#studio/extensibility/lifecycle/lifecycle.ts';
import { folderName } from '#studio/extensibility/workspace/consent.ts';
import { runtimeExtensionLabel, setDevExtensionOrder } from '#studio/extensibility/workspace/devState.ts';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import { getExtensionsBridge, getProjectBridge, type InstalledExtension } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import type { BuiltinExtensionCard } from '../builtinCards.ts';
import type { ExtensionLists, ListedExtension } from '../useExtensionLists.ts';
import {
  deleteDevExtension,
  moveExtension,
  removeFromWork,
  switchDevExtension,
  switchInstalledExtension,
  switchInWork,
  uninstallExtension,
} from './actions.ts';
import { BuiltinExtensionRow, ExtensionRow } from './ExtensionRows.tsx';

interface ExtensionsInstalledTabProps {
  lists: ExtensionLists;
  builtinItems: readonly BuiltinExtensionCard[];
}

/**
 * Shared by the carried, installed and built-in rows; extensions in development have a dialog of
 * their own.
 */
const DETAIL_DIALOG = 'builtin.dialog.extensionDetail';

/** Opens a dialog only once, even if its button is pressed again while the dialog's code loads. */
const openOnce = (id: string, props: Record<string, unknown>) =>
  dialogRegistry.open(id, props, { id: `extensions:${id}` });

export function ExtensionsInstalledTab({ lists, builtinItems }: ExtensionsInstalledTabProps) {
  const { t } = useLanguage();
  const { projectRoot, installed, devItems, carried, refresh } = lists;
  const work = useOpenWork();
  // Rows are matched by id alone. Two copied folders share an id, so an action on one locks the
  // other as well.
  const [busyIds, setBusyIds] = useState<readonly string[]>([]);
  // Stays on display until another zip is chosen, whereas failures of row actions go to notices.
  const [installError, setInstallError] = useState('');

  /** Runs an action on the given rows. They are disabled until the lists show its result. */
  async function act(rows: readonly ListedExtension[], action: () => Promise<unknown>) {
    // An empty `rows` locks nothing, but the action still gets the error notice and the refresh.
    // Callers use this when there is no row to lock.
    const ids = rows.map(({ manifest }) => manifest.id);
    // Updates from the current value, since several actions can run at once; a list captured at
    // render would drop the ids that another action has added.
    setBusyIds((busy) => [...busy, ...ids]);
    // Catching here lets the two steps below run after a failure too. Otherwise the rows would
    // stay locked.
    await action().catch((error: Error) => notify('error', error));
    // Must come before the unlocking: a click in between would act on a row that still shows the
    // old state.
    await refresh();
    setBusyIds((busy) => busy.filter((id) => !ids.includes(id)));
  }

  // The props that rows of an ordered list share. `index` must come from a `map` over the same
  // `items`, as the item is taken without a check. Of three rows, index 0 is the first and index 2
  // the last.
  const rowOf = (items: readonly ListedExtension[], index: number, setOrder: Parameters<typeof moveExtension>[3]) => ({
    item: items[index]!,
    isFirst: index === 0,
    isLast: index === items.length - 1,
    isBusy: busyIds.includes(items[index]!.manifest.id),
    // Locks the whole list and not just the moved row, because `moveExtension` writes a new number
    // for each of them.
    onMove: (direction: -1 | 1) => void act(items, () => moveExtension(items, index, direction, setOrder)),
  });

  async function install() {
    try {
      // Gives undefined without the desktop bridge. With no path nothing happens, and an earlier
      // error stays on display.
      const path = await globalThis.vantoroDesktop?.extensions.pickZipFile();
      if (!path) return;
      setInstallError('');
      const { manifest } = await getExtensionsBridge().installFromZip(path);
      await refresh();
      // An extension that is switched on runs at once, not only after the next start.
      const isOn = (await listInstalledExtensions()).some((item) => item.manifest.id === manifest.id && item.enabled);
      // A failed load is swallowed on purpose: the package is installed by now, and the row's
      // badge shows the activation error. Letting it through would report it as a failed
      // installation.
      if (isOn) await Promise.allSettled([reloadInstalledExtension(manifest.id)]);
      else tellNotInWork(manifest.name, t);
    } catch (error) {
      // Reached when picking, installing or reading the lists fails.
      setInstallError(errorText(error));
    }
  }

  // Takes the root as an argument, since it is offered only while a project is open. The taken ids
  // are those known when the dialog opens.
  const create = (root: string) =>
    openOnce('builtin.dialog.createDevExtension', {
      takenIds: devItems.map(({ manifest }) => manifest.id),
      // There is no row to lock yet; the refresh in `act` makes the new one appear.
      onConfirm: (slug: string, name: string, templateId: string) =>
        void act([], () => createDevExtension(root, slug, name, templateId)),
    });

  // The confirm dialog behind every deletion in this tab. Nothing is locked while it is open; that
  // starts with the confirmation.
  const ask = (item: ListedExtension, question: Record<'title' | 'message' | 'detail', string>, run: () => unknown) =>
    openOnce('builtin.dialog.confirm', {
      ...question,
      confirmLabel: t('common.delete', '删除'),
      danger: true,
      // `run` may be synchronous, as `removeFromWork` is. The async wrapper turns its result into
      // a promise and a thrown error into a rejection, which `act` can catch.
      onConfirm: () => void act([item], async () => run()),
    });

  // Calls `ask` directly, since it has its own title and question, while the other two deletions
  // share theirs through `askToDelete`.
  const askToUninstall = (item: InstalledExtension) => {
    const { name } = item.manifest;
    const question = {
      title: t('left_sidebar.extensions.uninstall_title', '卸载扩展'),
      message: t('left_sidebar.extensions.uninstall_message', '确定卸载「{name}」？', { name }),
      detail: t('left_sidebar.extensions.uninstall_detail', '立即生效，不需要重启 Studio。'),
    };
    ask(item, question, () => uninstallExtension(item));
  };

  /** The name of a row. A copied folder has the same id and mostly the same name, so the folder's name is added. */
  const nameOf = ({ manifest, folderPath }: DevExtension) => {
    // The row counts itself, so a copy exists from two matches on. Folders `a` and `a-old`, both
    // with the id `ext.me.a` and no name, show as `ext.me.a · a` and `ext.me.a · a-old`.
    const isCopied = devItems.filter((other) => other.manifest.id === manifest.id).length > 1;
    return runtimeExtensionLabel(manifest) + (isCopied ? ` · ${folderName(folderPath)}` : '');
  };

  // The name is passed separately, because a copied folder must be asked about by its longer name;
  // the manifest alone wouldn't tell which one goes.
  const askToDelete = (item: ListedExtension, name: string, detail: string, run: () => unknown) => {
    const title = t('left_sidebar.extensions.delete_title', '删除扩展');
    ask(
      item,
      { title, message: t('left_sidebar.extensions.delete_message', '确定删除「{name}」？', { name }), detail },
      run,
    );
  };
  // Deleting a folder destroys source code, so this warns of more than the text for carried
  // extensions, which lose just their record in the work.
  const deleteFolderDetail = t(
    'left_sidebar.extensions.delete_folder_detail',
    '它的源码文件夹会从磁盘删除，不可撤销；作品中由它编译的视图及其设置也一并移除。',
  );
  const removeDetail = t('left_sidebar.extensions.remove_detail', '它在本作品中的视图和设置会移除。');

  // Rows in development are keyed by folder path, as copies share an id and React needs distinct
  // keys among siblings. Elsewhere the id serves as key.
  return (
    <>
      <div className="flex flex-wrap gap-2 *:flex-1">
        <StudioButton onClick={() => void install()}>
          <Upload />
          {t('left_sidebar.extensions.install', '安装扩展（zip）…')}
        </StudioButton>
        {projectRoot && (
          <StudioButton onClick={() => create(projectRoot)}>
            <FolderPlus />
            {t('left_sidebar.extensions.create', '创建扩展…')}
          </StudioButton>
        )}
      </div>
      {installError && (
        <p role="alert" className="extension-error">
          {installError}
        </p>
      )}
      {projectRoot && (
        <Group title={t('left_sidebar.extensions.group_dev', '开发中扩展')}>
          {devItems.map((item, index) => (
            <ExtensionRow
              key={item.folderPath}
              {...rowOf(devItems, index, (id, order) => setDevExtensionOrder(projectRoot, id, order))}
              name={nameOf(item)}
              badge={<span className="studio-badge is-accent">{t('left_sidebar.extensions.dev_badge', '开发版')}</span>}
              onSwitch={(enabled) => void act([item], () => switchDevExtension(projectRoot, item, enabled, t))}
              onOpen={() => {
                const { manifest, folderPath } = item;
                // Closing the dialog reads the lists again, since a reload in there may have switched the extension on.
                openOnce('builtin.dialog.devExtensionDetail', { manifest, folderPath, projectRoot, onCancel: refresh });
              }}
            >
              <IconButton
                label={t('left_sidebar.extensions.reveal_in_file_manager', '在文件管理器中显示')}
                onClick={() => void act([], () => getProjectBridge().revealInFileManager(item.folderPath))}
              >
                <Folder />
              </IconButton>
              <DeleteButton
                isBusy={busyIds.includes(item.manifest.id)}
                onClick={() =>
                  askToDelete(item, nameOf(item), deleteFolderDetail, () => deleteDevExtension(projectRoot, item))
                }
              />
            </ExtensionRow>
          ))}
        </Group>
      )}
      <Group title={t('left_sidebar.extensions.group_carried', '仅在本作品中')}>
        {carried.map((item) => {
          // Carried rows get no `onMove`, which keeps their order buttons disabled. Their switch
          // and deletion change the work's record, not this machine's settings.
          const { manifest, readme } = item;
          const isBusy = busyIds.includes(manifest.id);
          return (
            <ExtensionRow
              key={manifest.id}
              item={item}
              isBusy={isBusy}
              onSwitch={(enabled) => void act([item], async () => switchInWork(work, manifest, enabled, t))}
              onOpen={() => openOnce(DETAIL_DIALOG, { manifest, readmeContent: readme, isCarried: true })}
            >
              <DeleteButton
                isBusy={isBusy}
                onClick={() =>
                  askToDelete(item, runtimeExtensionLabel(manifest), removeDetail, () => removeFromWork(work, manifest))
                }
              />
            </ExtensionRow>
          );
        })}
      </Group>
      <Group title={t('left_sidebar.extensions.group_installed', '已安装扩展')}>
        {installed.map((item, index) => (
          <ExtensionRow
            key={item.manifest.id}
            {...rowOf(installed, index, (id, order) => getExtensionsBridge().setOrder(id, order))}
            onSwitch={(enabled) => void act([item], () => switchInstalledExtension(item, enabled, t))}
            onOpen={() => openOnce(DETAIL_DIALOG, { manifest: item.manifest })}
          >
            <DeleteButton isBusy={busyIds.includes(item.manifest.id)} onClick={() => askToUninstall(item)} />
          </ExtensionRow>
        ))}
      </Group>
      <Group title={t('left_sidebar.extensions.group_builtin', '内置扩展')}>
        {builtinItems.map((item) => (
          <BuiltinExtensionRow
            key={item.manifest.id}
            item={item}
            onClick={() =>
              openOnce(DETAIL_DIALOG, {
                manifest: item.manifest,
                readmeContent: item.readme,
                isBuiltin: true,
              })
            }
          />
        ))}
      </Group>
    </>
  );
}

/**
 * Follows an installation that left the extension switched off, and points the author to the
 * switch.
 */
const tellNotInWork = (name: string, t: TranslateFn) =>
  notify(
    'info',
    t('left_sidebar.extensions.installed_not_used', '已安装「{name}」。要在本作品中使用它，请勾选「启用」', { name }),
  );

/**
 * Its click only opens the question. Being disabled while the row is busy prevents a second
 * deletion during the first.
 */
function DeleteButton({ isBusy, onClick }: { isBusy: boolean; onClick: () => void }) {
  const { t } = useLanguage();
  return (
    <IconButton label={t('common.delete', '删除')} disabled={isBusy} onClick={onClick}>
      <Trash2 />
    </IconButton>
  );
}

/**
 * `children` must be the array from a `map`, because its length is the count in the heading. An
 * empty list hides the heading as well.
 */
function Group({ title, children }: { title: string; children: ReactNode[] }) {
  if (children.length === 0) return null;
  return (
    <section className="extension-group" aria-label={title}>
      <h3>
        {title}
        <span className="studio-badge">{children.length}</span>
      </h3>
      <ul>{children}</ul>
    </section>
  );
}
