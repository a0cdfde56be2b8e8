import { tmpdir } from 'node:os';
import type { UpdateNotice, UpdateStart, UpdateStatus } from '../../bridge/records.ts';
import type { CloseFlush } from '../../closeFlush.ts';
import type { DesktopRuntime } from '../../runtime/index.ts';
import type { StudioWindows } from '../../windows.ts';
import { describeNetworkFailure, VTS_API_BASE, VTS_OSS_BASE_URL } from '../reachability.ts';
import { downloadInstaller } from './download.ts';
import { checkUpdateNotice } from './notice.ts';
import { findNewerRelease, type Release, type ReleaseSource } from './releases.ts';
import { messageOf } from '../../unknownValues.ts';

export interface UpdaterSettings {
  runtime: Pick<DesktopRuntime, 'app' | 'system'>;
  windows: Pick<StudioWindows, 'allWindows' | 'broadcast'>;
  flush: Pick<CloseFlush, 'flushAllWindows' | 'markAllowQuit'>;
  token: () => Promise<string>;
  ossBase?: string;
  apiBase?: string;
  downloadFolder?: string;
}

/** Finds newer installers, downloads them and has the system open them. All pages show the same `status`. */
export class Updater {
  #status: UpdateStatus = { phase: 'idle' };
  #latestUpdate: Release | null = null;
  #installer: { version: string; file: string } | null = null;

  constructor(private readonly settings: UpdaterSettings) {}

  get status(): UpdateStatus {
    return this.#status;
  }

  get #isDownloading(): boolean {
    return this.#status.phase === 'downloading';
  }

  #setStatus(status: UpdateStatus): UpdateStatus {
    this.#status = status;
    this.settings.windows.broadcast('update:status', status);
    return status;
  }

  get #source(): ReleaseSource {
    const { runtime, ossBase = VTS_OSS_BASE_URL, apiBase = VTS_API_BASE } = this.settings;
    return { ossBase, apiBase, platform: process.platform === 'darwin' ? 'mac' : 'win', version: runtime.app.version };
  }

  /** Looks for an update. Pages often ask automatically, so a running or finished download is kept. */
  async checkLatestUpdate(): Promise<UpdateStatus> {
    if (this.#isDownloading) return this.#status;
    this.#setStatus({ phase: 'checking' });
    try {
      // Without a valid session the backend is asked without a token.
      const found = await findNewerRelease(this.#source, () => this.settings.token().catch(() => ''));
      return this.#conclude(found);
    } catch (error) {
      if (this.#isDownloading) return this.#status;
      return this.#setStatus({ phase: 'error', message: describeNetworkFailure(error) });
    }
  }

  #conclude(found: Release | null): UpdateStatus {
    // Another window may have begun a download during the check.
    if (this.#isDownloading) return this.#status;
    this.#latestUpdate = found;
    if (!found) return this.#setStatus({ phase: 'not-available' });
    const { version } = found;
    const isFetched = this.#installer?.version === version;
    return this.#setStatus(
      isFetched ? { phase: 'downloaded', version, percent: 100 } : { phase: 'available', version },
    );
  }

  startDownload(): UpdateStart {
    const release = this.#latestUpdate;
    if (!release) return { started: false, error: '没有可用更新，请先检查更新' };
    if (!this.#isDownloading) void this.#download(release);
    return { started: true };
  }

  async #download(release: Release): Promise<void> {
    const { version } = release;
    const report = (percent: number) => void this.#setStatus({ phase: 'downloading', version, percent });
    report(0);
    this.#installer = null;
    try {
      const file = await downloadInstaller(release, this.settings.downloadFolder ?? tmpdir(), report);
      this.#installer = { version, file };
      this.#setStatus({ phase: 'downloaded', version, percent: 100 });
    } catch (error) {
      this.#setStatus({ phase: 'error', version, message: describeNetworkFailure(error) });
    }
  }

  /** False when there is nothing to install. The studio quits once every window has saved and the installer runs. */
  quitAndInstall(): boolean {
    if (!this.#installer) return false;
    void this.#install(this.#installer.file);
    return true;
  }

  async #install(file: string): Promise<void> {
    const { runtime, windows, flush } = this.settings;
    if (!(await flush.flushAllWindows(() => windows.allWindows))) {
      windows.broadcast('project:flush-timeout');
      return;
    }
    try {
      await runtime.system.openFile(file);
    } catch (error) {
      const reason = messageOf(error);
      this.#setStatus({ phase: 'error', message: `无法打开安装包：${reason}` });
      return;
    }
    flush.markAllowQuit();
    runtime.app.quit();
  }

  async checkUpdateNotice(): Promise<UpdateNotice> {
    return checkUpdateNotice(this.settings.runtime.app.userDataFolder, this.#source);
  }
}
