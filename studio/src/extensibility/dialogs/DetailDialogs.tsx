/** Dialogs that show an extension and its README. */
import { FolderOpen, Package, RefreshCw } from 'lucide-react';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { MarkdownViewer } from '#studio/components/markdown/MarkdownViewer.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getExtensionsBridge, getProjectBridge, README_FILE } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { triggerSimulatorReload } from '#studio/registries/signals/simulator.ts';
import type { DevExtensionManifest } from '../lifecycle/devExtensions.ts';
import { reloadDevExtension, reloadInstalledExtension } from '../lifecycle/lifecycle.ts';
import { packageDevExtension } from '../workspace/devState.ts';

interface DetailProps {
  manifest: DevExtensionManifest;
  open: boolean;
  onCancel: () => void;
}

/**
 * With none of the three flags set, the extension counts as installed. If several are set, the
 * badge and note follow the order built-in, carried, preview.
 */
export interface ExtensionDetailDialogProps extends DetailProps {
  readmeContent?: string;
  isBuiltin?: boolean;
  /** Offered in the marketplace, not installed. */
  previewOnly?: boolean;
  /** Not installed: only the open work contains it. */
  isCarried?: boolean;
}

export function ExtensionDetailDialog(all: ExtensionDetailDialogProps) {
  const { readmeContent, isBuiltin, previewOnly, isCarried, ...props } = all;
  const { t } = useLanguage();
  const { id, description } = props.manifest;
  const isInstalled = !isBuiltin && !previewOnly && !isCarried;
  // Must keep its identity between renders, because `Readme` starts reading again whenever it gets
  // a different function. Only an installed extension is read through the bridge. For the others
  // an empty `readmeContent` falls back to the description, hence `||` and not `??`.
  const readReadme = useCallback(
    async () => (isInstalled ? getExtensionsBridge().readReadme(id) : readmeContent || description),
    [isInstalled, id, readmeContent, description],
  );
  const describe = () => {
    if (isBuiltin) {
      const note = '官方内置扩展随引擎常驻就绪；社区收编的内置扩展随播放器发版更新';
      return [t('extensions.builtin.badge', '系统内置'), t('left_sidebar.extensions.builtin_tip', note)];
    }
    if (isCarried) {
      const note = '这个扩展没有安装，源码文件夹也不在了，但作品里仍带着它。下次打开作品时，源码会放回扩展文件夹。';
      return [
        t('left_sidebar.extensions.group_carried', '仅在本作品中'),
        t('left_sidebar.extensions.carried_note', note),
      ];
    }
    // An installed extension gets here too, but its badge and note are dropped in the markup
    // below, where it has a reload button instead.
    const note = '在扩展商城点击「获取」安装后可用';
    return [t('extensions.market.preview', '商城预览'), t('extensions.market.preview_note', note)];
  };
  const [badge, note] = describe();
  // Stands after the hooks, which have to run on every render. As a closed dialog draws nothing,
  // the window is unmounted, and the README is read anew at the next opening.
  if (!props.open) return null;
  return (
    <DetailWindow {...props} badge={isInstalled ? undefined : badge} readReadme={readReadme}>
      {isInstalled ? (
        <ReloadButton reload={() => reloadInstalledExtension(id)} />
      ) : (
        <p className="text-muted">{note}</p>
      )}
    </DetailWindow>
  );
}

export interface DevExtensionDetailDialogProps extends DetailProps {
  folderPath: string;
  projectRoot: string;
}

export function DevExtensionDetailDialog({ folderPath, projectRoot, ...props }: DevExtensionDetailDialogProps) {
  const { t } = useLanguage();
  // Built from two strings, so it stays the same function until the folder or the project changes,
  // and a re-render does not read the file again.
  const readReadme = useCallback(
    async () => getProjectBridge().readTextFileIfExists(`${folderPath}/${README_FILE}`, projectRoot),
    [folderPath, projectRoot],
  );
  // Needs no error handling of its own: a rejection skips the success notice and is reported by
  // `ActionButton`.
  const pack = async () => {
    const path = await packageDevExtension(projectRoot, folderPath);
    notify('success', t('left_sidebar.extensions.package_success', '已打包到 {path}', { path }));
  };
  if (!props.open) return null;
  return (
    <DetailWindow {...props} badge={t('left_sidebar.extensions.dev_badge', '开发版')} readReadme={readReadme}>
      <ReloadButton reload={() => reloadDevExtension({ folderPath, manifest: props.manifest })} />
      <ActionButton
        icon={<FolderOpen />}
        label={t('left_sidebar.extensions.reveal_in_file_manager', '在文件管理器中显示')}
        run={async () => getProjectBridge().revealInFileManager(folderPath)}
      />
      <ActionButton
        icon={<Package />}
        label={t('left_sidebar.extensions.package', '打包为 zip')}
        busyLabel={t('left_sidebar.extensions.packaging', '打包中…')}
        run={pack}
      />
    </DetailWindow>
  );
}

/**
 * An empty, null or undefined text shows the notice that there is no README, and a rejection shows
 * its error text in the same place. Pass a function that is stable between renders.
 */
type ReadReadme = () => Promise<string | null | undefined>;

interface DetailWindowProps extends DetailProps {
  badge?: string;
  readReadme: ReadReadme;
  /** The row of actions, or a note in its place. */
  children: ReactNode;
}

/**
 * Does not look at `open`; both callers have returned before this point when the dialog is closed.
 */
function DetailWindow({ manifest, badge, readReadme, onCancel, children }: DetailWindowProps) {
  // Missing details leave no gap in the line under the title: without a publisher, version 1.2.0
  // of `a.b` reads 'v1.2.0 · a.b'.
  const { id, name, publisher, version, description } = manifest;
  return (
    <DialogWindow
      title={name || id}
      titleExtra={badge && <span className="hv-badge is-quiet">{badge}</span>}
      width={640}
      height="fit-content"
      onClose={onCancel}
    >
      <p className="text-muted select-text">{[publisher, version && `v${version}`, id].filter(Boolean).join(' · ')}</p>
      {description?.trim() && <p className="mt-2 wrap-anywhere">{description}</p>}
      <div className="mt-3 flex flex-wrap items-center gap-2">{children}</div>
      <div className="mt-4 min-h-24 border-t border-line pt-4">
        <Readme read={readReadme} />
      </div>
    </DialogWindow>
  );
}

function Readme({ read }: { read: ReadReadme }) {
  const { t } = useLanguage();
  // Remembers which reader the answer belongs to. When `read` changes, the old answer stops
  // matching at once, so the loading text appears without a separate flag and one extension's
  // README is never shown for another.
  const [answer, setAnswer] = useState<{ to: ReadReadme; text?: string | null; failure?: string }>();
  useEffect(() => {
    // Belongs to one run of the effect. The cleanup clears it when `read` changes or the window
    // closes, so a slow answer that comes in afterwards is ignored instead of overwriting a newer
    // one.
    let isWanted = true;
    read().then(
      (text) => isWanted && setAnswer({ to: read, text }),
      (error: unknown) => isWanted && setAnswer({ to: read, failure: errorText(error) }),
    );
    return () => void (isWanted = false);
  }, [read]);
  // Also true on the first render, when there is no answer yet.
  if (answer?.to !== read) return <p className="text-muted">{t('left_sidebar.resources.loading', '读取中…')}</p>;
  if (answer.text) return <MarkdownViewer content={answer.text} />;
  return (
    <p className="text-muted">{answer.failure ?? t('left_sidebar.extensions.no_readme', '该扩展没有附带说明文档')}</p>
  );
}

function ReloadButton({ reload }: { reload: () => Promise<void> }) {
  const { t } = useLanguage();
  // The simulator restarts only after the reload has succeeded, so that it starts with the new
  // code. If `reload` rejects, neither the restart nor the success notice happens, and
  // `ActionButton` shows the error.
  const run = async () => {
    await reload();
    triggerSimulatorReload();
    notify('success', t('left_sidebar.extensions.reload_success', '已重新加载'));
  };
  return (
    <ActionButton
      icon={<RefreshCw />}
      label={t('left_sidebar.extensions.reload', '刷新（热更新）')}
      busyLabel={t('left_sidebar.extensions.reloading', '重新加载中…')}
      run={run}
    />
  );
}

interface ActionButtonProps {
  icon: ReactNode;
  label: string;
  /** When given, the button shows this text and is disabled while the action runs. */
  busyLabel?: string;
  /**
   * Should be an async function. If it threw before returning a promise, the `catch` and `finally`
   * in `start` would not be attached yet, and a button with a busy text would stay disabled.
   */
  run: () => Promise<void>;
}

function ActionButton({ icon, label, busyLabel, run }: ActionButtonProps) {
  const [isBusy, setBusy] = useState(false);
  const start = () => {
    // Without a busy text the button stays enabled, so such an action can be started again while
    // it is still running.
    setBusy(busyLabel !== undefined);
    // The error is turned into a notice before `finally` runs, so the button is usable again after
    // a failure as well as after a success.
    void run()
      .catch((error: unknown) => notify('error', errorText(error)))
      .finally(() => setBusy(false));
  };
  return (
    <StudioButton disabled={isBusy} onClick={start}>
      {icon}
      {isBusy ? busyLabel : label}
    </StudioButton>
  );
}
