import { mkdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { PickFileOptions } from '../bridge/records.ts';
import type { Application, ChooserOptions, DesktopWindow, SystemServices } from '../runtime/index.ts';
import { createQueue } from '../bridge/queue.ts';
import { say } from '../language.ts';
import { assertFolderAnswers } from './folderAnswers.ts';
import { readSettings, writeSettings } from '../userSettings.ts';

const APP_SETTINGS_FILE = 'app-settings.json';

/** Lets the user choose folders and files, and keeps the chosen folders for drafts and exports. */
export class UserFolders {
  /** Pages may write to these folders until the application ends. */
  readonly userChosenExportDirs = new Set<string>();
  readonly #pickedDraftsDirs = new Set<string>();
  readonly #inOrder = createQueue();
  readonly #settingsFile: string;

  constructor(
    private readonly app: Application,
    private readonly system: SystemServices,
  ) {
    this.#settingsFile = join(app.userDataFolder, APP_SETTINGS_FILE);
  }

  /** The folder for drafts. It may be missing, as on an unplugged drive. */
  async getDraftsDirectory(): Promise<string> {
    return (await this.#chosenDraftsFolder()) ?? join(await this.app.userFolder('documents'), 'Vantoro Projects');
  }

  /** The drafts folder for a new work. Fails if the author chose one that is missing, as on an unplugged drive. */
  async getFolderForNewWork(): Promise<string> {
    const chosen = await this.#chosenDraftsFolder();
    if (chosen && !(await assertFolderAnswers(chosen))) {
      throw new Error(`草稿保存位置不存在或无法访问，请检查或更改该位置: ${chosen}`);
    }
    return this.getDraftsDirectory();
  }

  async #chosenDraftsFolder(): Promise<string | null> {
    const { draftsDirectory } = (await readSettings(this.#settingsFile)) ?? {};
    return typeof draftsDirectory === 'string' && draftsDirectory !== '' ? draftsDirectory : null;
  }

  /** Sets the drafts folder. Pages may write there, so only a folder that the user picked in a dialog is accepted. */
  setDraftsDirectory(folder: string): Promise<string> {
    return this.#inOrder(async () => {
      if (!this.#pickedDraftsDirs.has(folder)) throw new Error('草稿保存位置只能由用户选择');
      await mkdir(folder, { recursive: true });
      await writeSettings(this.#settingsFile, { ...(await readSettings(this.#settingsFile)), draftsDirectory: folder });
      return folder;
    });
  }

  pickFolder(title: string, owner: DesktopWindow, defaultPath?: string): Promise<string | null> {
    return this.system.chooseFolder({ title, owner, defaultPath });
  }

  async pickDraftsDirectory(owner: DesktopWindow): Promise<string | null> {
    const folder = await this.pickFolder(say('选择草稿默认保存位置'), owner, await this.getDraftsDirectory());
    if (folder) this.#pickedDraftsDirs.add(folder);
    return folder;
  }

  async pickExportDirectory(owner: DesktopWindow, defaultPath?: string): Promise<string | null> {
    const folder = await this.pickFolder(say('选择导出保存文件夹'), owner, defaultPath);
    if (folder) this.userChosenExportDirs.add(resolve(folder));
    return folder && withSlashes(folder);
  }

  async pickSingleFile(owner: DesktopWindow, options: PickFileOptions | null = {}): Promise<string | null> {
    const { title = say('选择文件'), defaultPath, extensions } = options ?? {};
    const choice: ChooserOptions = { title, defaultPath, owner };
    if (extensions?.length) choice.extensions = extensions;
    const [file] = await this.system.chooseFiles(choice);
    return file ? withSlashes(file) : null;
  }
}

const withSlashes = (path: string): string => path.replaceAll('\\', '/');
