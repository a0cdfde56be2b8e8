import { useEffect, useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { useLatest } from '#studio/components/useLatest.ts';
import { firstNames, translate } from '#studio/i18n/language.tsx';
import type { ImportFailure, ImportProgress } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';

const HIDE_DELAY_MS = 3500;

/** The progress of an import into the project, as `AssetImportProgressHUD` shows it. */
export interface AssetImportState extends Omit<ImportProgress, 'phase' | 'failures'> {
  isImporting: boolean;
  visible: boolean;
  phase: ImportProgress['phase'] | 'idle' | 'downloading';
  failures: ImportFailure[];
}

export const INITIAL_STATE: AssetImportState = {
  isImporting: false,
  visible: false,
  current: 0,
  total: 0,
  currentFile: '',
  percent: 0,
  phase: 'idle',
  importedCount: 0,
  failedCount: 0,
  failures: [],
};

interface Batch {
  paths: string[];
  targetDir: string;
  resolve: (copies: string[]) => void;
  reject: (error: unknown) => void;
}

/** Copies files and folders into the project, one batch after another. */
export class AssetImportQueue {
  readonly state = createSignalStore(INITIAL_STATE);
  readonly #waiting: Batch[] = [];
  #isRunning = false;
  #hideTimer: ReturnType<typeof setTimeout> | undefined;

  /** `refresh` runs after every batch, also after a failed one. */
  constructor(private readonly refresh: () => unknown = () => undefined) {}

  /** Follows every import of the window, also those that don't use this queue. Returns an unsubscribe function. */
  readonly listen = (): (() => void) => {
    const stop = globalThis.vantoroDesktop?.project.onImportProgress(this.#takeProgress);
    return () => {
      stop?.();
      clearTimeout(this.#hideTimer);
    };
  };

  /** Copies files and folders into the target folder. Resolves to the absolute paths of the copies. */
  readonly importFiles = (paths: readonly string[], targetDir: string): Promise<string[]> => {
    const named = paths.filter((path) => path?.trim());
    if (named.length === 0) return Promise.resolve([]);
    editHistory.noteFileChange();
    return new Promise((resolve, reject) => {
      this.#waiting.push({ paths: named, targetDir, resolve, reject });
      void this.#run();
    });
  };

  readonly cancelImport = async (): Promise<void> => {
    clearTimeout(this.#hideTimer);
    for (const { resolve } of this.#waiting.splice(0)) resolve([]);
    await globalThis.vantoroDesktop?.project.cancelImport();
  };

  readonly dismissHUD = (): void => {
    clearTimeout(this.#hideTimer);
    this.#change({ visible: false });
  };

  async #run(): Promise<void> {
    if (this.#isRunning) return;
    this.#isRunning = true;
    for (let batch = this.#waiting.shift(); batch; batch = this.#waiting.shift()) {
      const { resolve, reject } = batch;
      await this.#copy(batch).then(resolve, reject);
    }
    this.#isRunning = false;
  }

  async #copy({ paths, targetDir }: Batch): Promise<string[]> {
    clearTimeout(this.#hideTimer);
    this.state.set({
      ...INITIAL_STATE,
      isImporting: true,
      visible: true,
      total: paths.length,
      currentFile: fileNameOf(paths[0]!),
      phase: 'copying',
    });
    try {
      const bridge = globalThis.vantoroDesktop?.project;
      if (!bridge) throw new Error('桌面环境不可用');
      const copies = (await bridge.importPaths(paths, targetDir)).paths;
      tellOfNewNames(paths, copies);
      return copies;
    } catch (error) {
      const message = errorText(error);
      const failures = paths.map((path) => ({ path, error: message }));
      this.#change({ isImporting: false, phase: 'error', failures, failedCount: paths.length });
      throw error;
    } finally {
      await this.#refreshSafely();
    }
  }

  /** Reads the file list again. The import counts as done even if this fails. */
  async #refreshSafely(): Promise<void> {
    try {
      await this.refresh();
    } catch (error) {
      console.warn('[assetImport] 刷新素材列表失败:', error);
    }
  }

  readonly #takeProgress = ({ failures, ...progress }: ImportProgress): void => {
    clearTimeout(this.#hideTimer);
    const isImporting = progress.phase === 'copying';
    this.#change({ ...progress, ...(failures && { failures }), isImporting, visible: true });
    if (progress.phase === 'done' && progress.failedCount === 0) {
      this.#hideTimer = setTimeout(this.dismissHUD, HIDE_DELAY_MS);
    }
  };

  #change(patch: Partial<AssetImportState>): void {
    this.state.set((state) => ({ ...state, ...patch }));
  }
}

/** Scenes go on showing a file whose name was taken, though the author may mean to replace it. */
function tellOfNewNames(sources: readonly string[], copies: readonly string[]): void {
  const former = new Set(sources.map(fileNameOf));
  // A name may also differ because a character in it isn't allowed everywhere. Only a taken name gets a number.
  const renamed = copies.map(fileNameOf).filter((name) => !former.has(name) && /-\d+(?:\.[^.]+)?$/.test(name));
  if (renamed.length === 0) return;
  notify(
    'info',
    translate('left_sidebar.import.renamed', '已有同名文件，新文件名为「{names}」。场景仍使用原来的文件', {
      names: firstNames(renamed),
    }),
  );
}

export function useAssetImportQueue(onRefresh?: () => unknown) {
  const refresh = useLatest(onRefresh);
  const [queue] = useState(() => new AssetImportQueue(() => refresh.current?.()));
  useEffect(() => queue.listen(), [queue]);
  const { importFiles, cancelImport, dismissHUD } = queue;
  return { state: useSignalStore(queue.state), importFiles, cancelImport, dismissHUD };
}
