import { mkdir, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { LocalState, ProjectMeta } from '../bridge/records.ts';
import type { LogDiskOp } from './diskOpLog.ts';
import { assertFolderAnswers } from './folderAnswers.ts';
import { endWatch } from './outsideChanges.ts';
import { ownPlace } from './ownPlaces.ts';
import { findFreePath, pathExists, readJsonRecord, sanitizeFolderName, writeJson } from './projectFs.ts';
import { createQueues } from '../bridge/queue.ts';
import { readMain, workIdIn, workTitleIn } from './storyFiles.ts';
import { makeFolder, renameWithRetries } from './strictWrite.ts';
import { moveToFreeName, writeWhole } from './wholeFiles.ts';
import { readSettings, writeSettings } from '../userSettings.ts';

export const SYSTEM_DIR = '.HV';
export const ORIGINALS_DIR = 'originals';
/** The file that makes a folder a project of the studio. */
export const PROJECT_META_FILE = 'project.json';
/** The folder of a draft made from a template. It lies in a folder with the template's name. */
export const TEMPLATE_DRAFT_DIR = 'project';
const LOCAL_STATE_FILE = 'local.json';
const LEGACY_PROJECT_META_FILE = '.halvenor.json';
const LEGACY_LOCAL_STATE_FILE = '.vtai';
const PROJECT_SCHEMA_VERSION = 1;

/** The path of a new folder in the project for files that are about to be replaced or deleted. */
export const newOriginalsFolder = (): string =>
  `${SYSTEM_DIR}/${ORIGINALS_DIR}/${new Date().toISOString().replaceAll(':', '-')}`;

/** A folder name from a title, cut since systems allow 255 bytes. Half a character at the end is dropped. */
const folderNameFor = (title: string): string => sanitizeFolderName(title.slice(0, 80).replace(/\p{Surrogate}$/u, ''));

/** Reads and writes a project's description, and its state on this machine. */
export class ProjectMetaFiles {
  /** One change at a time for each project, since several features patch parts of one file. */
  readonly #inOrder = createQueues();

  constructor(
    private readonly log: LogDiskOp,
    private readonly openRoots: () => string[],
  ) {}

  /** Null if the folder is no project. A damaged file still marks one, so it gives an empty record. */
  async readProjectMeta(projectRoot: string): Promise<ProjectMeta | null> {
    // Wait for a sleeping disk to wake up: opening a work begins here.
    await assertFolderAnswers(projectRoot);
    return this.#inOrder(projectRoot, async () => {
      await this.migrateLegacySystemFiles(projectRoot);
      const file = join(projectRoot, SYSTEM_DIR, PROJECT_META_FILE);
      return (await readJsonRecord(file)) ?? ((await pathExists(file)) ? {} : this.#makeFromStory(projectRoot));
    });
  }

  /** Makes `project.json` from the story: archives, syncs and version control often leave hidden folders out. */
  async #makeFromStory(projectRoot: string): Promise<ProjectMeta | null> {
    const main = await readMain(projectRoot);
    const bundleId = workIdIn(main);
    if (!bundleId) return null;
    const meta = { schemaVersion: PROJECT_SCHEMA_VERSION, bundleId, title: workTitleIn(main), importedAt: Date.now() };
    await writeJson(join(projectRoot, SYSTEM_DIR, PROJECT_META_FILE), meta);
    return meta;
  }

  writeProjectMeta(projectRoot: string, meta: ProjectMeta): Promise<void> {
    return this.#inOrder(projectRoot, async () => {
      await this.migrateLegacySystemFiles(projectRoot);
      await writeJson(join(projectRoot, SYSTEM_DIR, PROJECT_META_FILE), meta);
    });
  }

  /** Writes `project.json` again if somebody has deleted it, since it marks the folder as a project. */
  async keepProjectMeta(projectRoot: string): Promise<void> {
    if (await pathExists(join(projectRoot, SYSTEM_DIR, PROJECT_META_FILE))) return;
    await this.writeProjectMeta(projectRoot, { schemaVersion: PROJECT_SCHEMA_VERSION });
  }

  readLocalState(projectRoot: string): Promise<LocalState> {
    return this.#inOrder(projectRoot, async () => {
      await this.migrateLegacySystemFiles(projectRoot);
      return (await readJsonRecord(join(projectRoot, SYSTEM_DIR, LOCAL_STATE_FILE))) ?? {};
    });
  }

  patchLocalState(projectRoot: string, patch: LocalState): Promise<void> {
    return this.#inOrder(projectRoot, async () => {
      await this.migrateLegacySystemFiles(projectRoot);
      const file = join(projectRoot, SYSTEM_DIR, LOCAL_STATE_FILE);
      await writeSettings(file, { ...(await readSettings(file)), ...patch });
    });
  }

  /** Creates a project's folder. It gets its name once `fill` has put everything into it; a failure leaves nothing. */
  async createProjectFolder(
    parentDir: string,
    title: string,
    meta: ProjectMeta,
    fill?: (projectRoot: string) => Promise<unknown>,
  ): Promise<string> {
    const refuse = (cause: NodeJS.ErrnoException) => {
      throw new Error(`无法在草稿保存位置新建作品（${cause.code}），请检查或更改该位置: ${parentDir}`, { cause });
    };
    // Avoids the path of an open work whose folder was moved away: its window would save into the new folder.
    const isOpen = (path: string) => this.openRoots().some((root) => resolve(root) === resolve(path));
    await makeFolder(parentDir).catch(refuse);
    const folder = await writeWhole(
      parentDir,
      async (unfinished) => {
        await mkdir(unfinished).catch(refuse);
        await fill?.(unfinished);
        await this.writeProjectMeta(unfinished, { ...meta, schemaVersion: PROJECT_SCHEMA_VERSION });
      },
      (whole) => moveToFreeName(whole, () => findFreePath(parentDir, folderNameFor(title), true, undefined, isOpen)),
    );
    endWatch(folder);
    return folder;
  }

  /** Moves the meta and state files from the project's root, where older versions kept them. */
  private async migrateLegacySystemFiles(projectRoot: string): Promise<void> {
    const moves = [
      [LEGACY_PROJECT_META_FILE, PROJECT_META_FILE],
      [LEGACY_LOCAL_STATE_FILE, LOCAL_STATE_FILE],
    ] as const;
    for (const [legacy, current] of moves) {
      const from = await ownPlace(projectRoot, legacy);
      const to = await ownPlace(projectRoot, `${SYSTEM_DIR}/${current}`);
      if (!(await pathExists(from))) continue;
      if (await pathExists(to)) {
        await rm(from);
        this.log({ level: 'info', op: 'migrateLegacyCleanup', targetPath: from, projectRoot });
      } else {
        await mkdir(join(projectRoot, SYSTEM_DIR), { recursive: true });
        await renameWithRetries(from, to);
      }
    }
  }
}
