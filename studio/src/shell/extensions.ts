/** Starts and stops extensions with the window and its work. Loaded after the first paint. */
import { loadStudioApis } from '#studio/core-api/loadStudioApis.ts';
import { pushLog } from '#studio/diagnostics/consoleLog.ts';
import { provideUpperParts } from '#studio/extensibility/host/hostApi.ts';
import * as lifecycle from '#studio/extensibility/lifecycle/lifecycle.ts';
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { startRuntimeArtifactWorkspace } from '#studio/player-extensibility/saving/workspace.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { tellOfDamagedSettings } from './damagedSettings.ts';

const RELOAD_DELAY_MS = 150;

const report = (error: unknown) =>
  pushLog(
    'error',
    translate('left_sidebar.extensions.list_failed', '[扩展] 无法读取扩展列表：{reason}', { reason: errorText(error) }),
  );

// Runs once for each page, when this file is loaded.
startExtensions();

function startExtensions(): void {
  provideUpperParts(async () => ({
    api: await loadStudioApis(),
    ui: (await import('./inspectorKit.ts')).inspectorKit,
  }));
  startRuntimeArtifactWorkspace();
  // Reports damaged settings after the extension list is read, since the list may be damaged too.
  void lifecycle.activateInstalledExtensions().catch(report).then(tellOfDamagedSettings);
  addEventListener('focus', () => void lifecycle.followInstalledExtensions().catch(report));

  let followed: { work: unknown; bundleId?: string; leave?: () => void } | undefined;
  const follow = () => {
    const { work, snapshot } = openDocument.getView();
    const bundleId = snapshot?.main.meta.bundleId;
    if (followed?.work === work && followed.bundleId === bundleId) return;
    followed?.leave?.();
    followed = { work, bundleId };
    if (work.projectRoot && snapshot) followed.leave = enterProject(work.projectRoot);
  };
  openDocument.subscribe(follow);
  follow();
}

/** Starts a project's extensions. Returns a function that stops them. */
function enterProject(projectRoot: string): () => void {
  let isOpen = true;
  const isCurrent = () => isOpen;
  lifecycle.activateProjectInstalledRuntimeExtensions(isCurrent).catch(report);
  let loading = lifecycle.activateDevExtensions(projectRoot, isCurrent).catch(report);

  // Changes during a reload cause just one more reload.
  let isWaiting = false;
  const reload = () => {
    if (isWaiting) return;
    isWaiting = true;
    loading = loading.then(async () => {
      isWaiting = false;
      await lifecycle.reloadAllEnabledDevExtensions(projectRoot, isCurrent).catch(report);
    });
  };
  let timer: ReturnType<typeof setTimeout> | undefined;
  const stopWatching = getProjectBridge().onDevExtensionsDirChanged(() => {
    clearTimeout(timer);
    timer = setTimeout(reload, RELOAD_DELAY_MS);
  });

  // An undo or a reverted task may bring back old extension code, so compile the current code.
  const listPlayed = () =>
    openDocument.current?.runtimeExtensions?.flatMap(({ id, enabled, source }) =>
      enabled ? `${id} ${source.digest}` : [],
    ) ?? [];
  let played = listPlayed();
  const stopFollowing = openDocument.subscribe(() => {
    const before = played;
    played = listPlayed();
    if (played.some((version) => !before.includes(version))) lifecycle.followPlayedVersions().catch(report);
  });

  return () => {
    isOpen = false;
    clearTimeout(timer);
    stopWatching();
    stopFollowing();
    // The project's own versions of extensions stop now, so start the installed versions instead.
    lifecycle.activateInstalledExtensions(lifecycle.retireDevExtensions(projectRoot)).catch(report);
  };
}
