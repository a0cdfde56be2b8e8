// Stores the user's installed extensions: a folder for each, and one file that says which are on, and in which order.
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { unpackArchive } from '../archive.ts';
import {
  type ExtensionManifest,
  type InstalledExtension,
  type InstallOptions,
  MANIFEST_FILE,
} from '../bridge/extensions.ts';
import { createQueue } from '../bridge/queue.ts';
import { nullWhenMissing, pathExists } from '../project/projectFs.ts';
import { renameWithRetries, writeFileAtomicStrict } from '../project/strictWrite.ts';
import { readSettings } from '../userSettings.ts';
import { isExtensionId, isValidManifest, parseManifest, readManifest } from './manifest.ts';
import { readInstalledSourceFile } from './sourceReader.ts';

const EXTENSIONS_DIR = 'extensions';
const EXTENSIONS_STATE_FILE = 'extensions-state.json';
/** The size limit of a package, packed and unpacked. */
export const MAX_EXTENSION_BYTES = 256 * 1024 * 1024;
const LEFTOVER = /^(.+)\.(upgrade|backup)-\d+-\d+$/;

type State = Omit<InstalledExtension, 'manifest'>;
type StateMap = Map<string, State>;

/** Reads the content of the state file. In its older form an extension has only a boolean: whether it is on. */
function normalizeStateMap(raw: Record<string, unknown> | null): StateMap {
  const states: StateMap = new Map();
  for (const [position, [id, value]] of Object.entries(raw ?? {}).entries()) {
    if (typeof value === 'boolean') states.set(id, { enabled: value, order: position });
    if (typeof value !== 'object' || value === null) continue;
    const { enabled, order } = value as Partial<State>;
    states.set(id, { enabled: enabled !== false, order: typeof order === 'number' ? order : position });
  }
  return states;
}

const discard = (folder: string) =>
  rm(folder, { recursive: true, force: true }).catch((error: unknown) => console.warn('[extensionsFs]', error));

export class ExtensionStore {
  readonly root: string;
  readonly #stateFile: string;
  /** Queues all changes of the folders and the state file, so leftovers never belong to an install that is running. */
  readonly #inTurn = createQueue();

  constructor(userDataFolder: string) {
    this.root = join(userDataFolder, EXTENSIONS_DIR);
    this.#stateFile = join(userDataFolder, EXTENSIONS_STATE_FILE);
  }

  listInstalledExtensions(): Promise<InstalledExtension[]> {
    return this.#inTurn(async () => {
      await this.#clearLeftovers();
      const folders = (await this.#folderNames()).filter((name) => isExtensionId(name) || !LEFTOVER.test(name));
      const manifests = await Promise.all(folders.map((name) => readManifest(join(this.root, name))));
      const states = await this.#readStates();
      return manifests
        .flatMap((manifest, order) => (manifest ? { manifest, enabled: true, order, ...states.get(manifest.id) } : []))
        .toSorted((a, b) => a.order - b.order);
    });
  }

  /** Unpacks the package beside its final folder and then renames it, so an interrupted install changes nothing. */
  installExtensionFromZip(zipPath: string, { allowUpgrade, expectedId }: InstallOptions = {}) {
    return this.#inTurn(async (): Promise<InstalledExtension> => {
      await this.#clearLeftovers();
      const stamp = `${process.pid}-${Date.now()}`;
      const staging = join(this.root, `incoming.upgrade-${stamp}`);
      try {
        await mkdir(staging, { recursive: true });
        await unpackArchive(zipPath, staging, { maxBytes: MAX_EXTENSION_BYTES }).catch(
          (cause: NodeJS.ErrnoException) => {
            // A failure of the disk doesn't mean that the package is damaged.
            throw cause.syscall
              ? cause
              : new Error(`扩展包已损坏、过大或含有不安全的路径，无法安装（${cause.message}）`, { cause });
          },
        );
        const manifest = await readPackageManifest(staging);
        const { id } = manifest;
        if (expectedId !== undefined && id !== expectedId) {
          throw new Error(`扩展包的 ID（${id}）与要安装的扩展（${expectedId}）不一致，已拒绝安装`);
        }
        const target = join(this.root, id);
        const isUpgrade = await pathExists(target);
        if (isUpgrade && !allowUpgrade) throw new Error(`扩展 ${id} 已安装，请先卸载旧版本再安装`);
        if (isUpgrade) await swapFolder(target, staging, `${target}.backup-${stamp}`);
        else await renameWithRetries(staging, target);
        return {
          manifest,
          ...(await this.#writeState(id, (count) => (isUpgrade ? {} : { enabled: true, order: count }))),
        };
      } finally {
        await discard(staging);
      }
    });
  }

  uninstallExtension(id: string): Promise<void> {
    return this.#inTurn(async () => {
      const folder = this.folderOf(id);
      // Else the backup of an interrupted upgrade would later bring the removed extension back.
      await this.#clearLeftovers();
      await rm(folder, { recursive: true, force: true });
      const states = await this.#readStates();
      if (states.delete(id)) await this.#writeStates(states);
    });
  }

  async setExtensionEnabled(id: string, enabled: boolean): Promise<void> {
    await this.#inTurn(() => this.#writeState(id, () => ({ enabled })));
  }

  async setExtensionOrder(id: string, order: number): Promise<void> {
    await this.#inTurn(() => this.#writeState(id, () => ({ order })));
  }

  folderOf(id: string): string {
    if (!isExtensionId(id)) throw new Error('扩展 ID 不合法');
    return join(this.root, id);
  }

  readExtensionFile(id: string, path: string): Promise<string | null> {
    return readInstalledSourceFile(this.root, id, path).then((bytes) => bytes.toString('utf8'), nullWhenMissing);
  }

  async readExtensionMainSource(id: string): Promise<string | null> {
    const manifest = parseManifest((await this.readExtensionFile(id, MANIFEST_FILE)) ?? '');
    return manifest && this.readExtensionFile(id, manifest.main);
  }

  async #folderNames(): Promise<string[]> {
    const entries = await readdir(this.root, { withFileTypes: true }).catch(() => []);
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  }

  /**
   * Deletes what interrupted installs have left behind. When an upgrade stopped between its two renames, the
   * extension's own folder is missing, so the backup is put back.
   */
  async #clearLeftovers(): Promise<void> {
    for (const name of await this.#folderNames()) {
      const [, id, kind] = LEFTOVER.exec(name) ?? [];
      if (!id || isExtensionId(name)) continue;
      const [leftover, target] = [join(this.root, name), join(this.root, id)];
      if (kind === 'backup' && !(await pathExists(target))) await renameWithRetries(leftover, target);
      else await discard(leftover);
    }
  }

  async #readStates(): Promise<StateMap> {
    // Turns all extensions off if the state file is damaged: one that was off before must not get the studio's rights.
    const allOff = async () => Object.fromEntries((await this.#folderNames()).map((id) => [id, false]));
    return normalizeStateMap(await readSettings(this.#stateFile, allOff));
  }

  #writeStates(states: StateMap): Promise<void> {
    return writeFileAtomicStrict(this.#stateFile, JSON.stringify(Object.fromEntries(states), null, 2));
  }

  /** Changes an extension's state. `change` gets the number of entries so far, which is the `order` of a new one. */
  async #writeState(id: string, change: (count: number) => Partial<State>): Promise<State> {
    const states = await this.#readStates();
    const state = { enabled: true, order: states.size, ...states.get(id), ...change(states.size) };
    await this.#writeStates(states.set(id, state));
    return state;
  }
}

async function readPackageManifest(folder: string): Promise<ExtensionManifest> {
  const text = await readFile(join(folder, MANIFEST_FILE), 'utf8').catch(nullWhenMissing);
  if (text === null) throw new Error('zip 包内缺少 manifest.json，无法安装');
  let raw: unknown;
  try {
    raw = JSON.parse(text);
  } catch (cause) {
    throw new Error('zip 包内的 manifest.json 不是合法 JSON', { cause });
  }
  if (!isValidManifest(raw)) throw new Error('zip 包内的 manifest.json 不合法');
  return raw;
}

async function swapFolder(target: string, replacement: string, backup: string): Promise<void> {
  await renameWithRetries(target, backup);
  try {
    await renameWithRetries(replacement, target);
  } catch (error) {
    await renameWithRetries(backup, target);
    throw error;
  }
  await discard(backup);
}
