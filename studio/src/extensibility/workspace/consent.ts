/**
 * Decides whether the code of an extension that is written inside a project may run. The main process keeps the
 * author's answers outside the project's folder.
 *
 * Source written by          | Runtime extension (in the player) | Editor extension (has all the studio's rights)
 * the author, or a stranger  | runs at once                      | runs after a yes to its folder
 * a tool, for an agent       | runs after a yes to this version  | runs after a yes to its folder and this version
 *
 * Queues, the outermost first: `reverts` (agent), `inCompileOrder` of a project, that of 'installed',
 * `inExtensionOrder`. Waiting for a queue further out can cause a deadlock. Also inside a compile: `inWriteOrder`,
 * which file drafts take too, and the queue of `player-extensibility/saving/sink.ts`, then those of the story's save.
 */
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import type { TreeNode } from '#studio/platform/desktopBridge.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { hasRuntimeManifest } from '#studio/state/files/assetFiles.ts';
import { followHandWrites } from '#studio/state/saving/handWrites.ts';
import { EXTENSIONS_DEV_DIR, setDevExtensionEnabled } from './devState.ts';

const withSlashes = (path: string) => path.replace(/[\\/]+/g, '/');
export const folderName = (folderPath: string) => withSlashes(folderPath).split('/').at(-1)!;

type Agreements = Record<string, string>;

const PREFIX = 'halvenor:ext_dev_';

/** All stored answers. Older studios kept them in the page's storage. */
const readAgreements = async (): Promise<Agreements> => ({
  ...Object.fromEntries(Object.entries(localStorage).filter(([key]) => key.startsWith(PREFIX))),
  ...(await globalThis.vantoroDesktop?.project.readAgreements()),
});

const keepAgreement = async (key: string, text: string): Promise<void> =>
  globalThis.vantoroDesktop?.project.keepAgreement(key, text);

/** Stores the author's yes: a click on the extension, its creation, or a compile that the author has confirmed. */
export async function grantDevExtensionConsent(
  projectRoot: string,
  folderPath: string,
  manifest: { id: string },
): Promise<void> {
  await agreeToSources(projectRoot, folderPath);
  await setDevExtensionEnabled(projectRoot, manifest.id, true);
  // A yes to a runtime extension doesn't count for editor code that may later be in the same folder.
  if (hasRuntimeManifest(manifest)) return;
  const folder = await globalThis.vantoroDesktop?.project.readDirTreeIfExists(folderPath);
  await keepAgreement(keyOf(folderPath, manifest.id), yesTo(folder));
}

// Editor extensions

const keyOf = (folderPath: string, id: string) => `${PREFIX}consent:${JSON.stringify([withSlashes(folderPath), id])}`;

/** Contains the folder's time of creation, so another folder that is at the same path later needs a yes of its own. */
const yesTo = (folder: TreeNode | null | undefined) => `yes:${(folder?.isDir && folder.createdMs) || 0}`;

export const hasDevExtensionConsent = async (folder: TreeNode, id: string): Promise<boolean> =>
  (await readAgreements())[keyOf(folder.path, id)] === yesTo(folder);

/** Withdraws the yes to one folder. A copy of it, which has the same id, stays as it is. */
export const withdrawDevExtensionConsent = (folderPath: string, id: string): Promise<void> =>
  keepAgreement(keyOf(folderPath, id), '');

// Sources written by tools

const MAX_VERSIONS = 200;

interface SourceTrust {
  /** Versions of sources that may run. A revert may bring back any of them. */
  agreed: string[];
  /** By folder name, the version that a tool has written and that waits for a yes. */
  waiting: Record<string, string>;
  /** Set while a tool writes. If it is set when a compile begins, the studio ended in the middle of such a write. */
  isChanging?: boolean;
}

/**
 * A project's compiles and tool writes take turns. Else older code could stay running, or code without a yes could run.
 */
export const inCompileOrder = createQueues();

const SILENT_WAIT_MS = 1500;

/** Like `inCompileOrder`, but tells the author of a long wait: a tool's command may take minutes. */
export function inCompileOrderForAuthor<Result>(projectRoot: string, run: () => Promise<Result>): Promise<Result> {
  const text = '扩展文件正被 AI 助手、外部工具或另一次编译使用，等它完成后就会继续';
  const tell = () =>
    notify('info', translate('left_sidebar.extensions.waits_for_tool', text), { id: 'extension-turn' });
  const timer = setTimeout(tell, SILENT_WAIT_MS);
  return inCompileOrder(projectRoot, () => {
    clearTimeout(timer);
    return run();
  });
}

const TRUST_PREFIX = `${PREFIX}versions:`;
const trustKey = (projectRoot: string) => TRUST_PREFIX + withSlashes(projectRoot);

const trustIn = (agreements: Agreements, projectRoot: string): SourceTrust =>
  JSON.parse(agreements[trustKey(projectRoot)] ?? '{"agreed":[],"waiting":{}}') as SourceTrust;

const readTrust = async (projectRoot: string) => trustIn(await readAgreements(), projectRoot);

const keepTrust = (projectRoot: string, { agreed, ...trust }: SourceTrust): Promise<void> =>
  keepAgreement(
    trustKey(projectRoot),
    JSON.stringify({ ...trust, agreed: [...new Set(agreed)].slice(0, MAX_VERSIONS) }),
  );

const readVersions = async (projectRoot: string): Promise<Record<string, string>> =>
  (await globalThis.vantoroDesktop?.project.readSourceVersions(projectRoot)) ?? {};

/** The waiting versions of all projects, so that sources in a renamed or copied folder still wait for a yes. */
const waitingVersions = (agreements: Agreements): string[] =>
  Object.entries(agreements).flatMap(([key, text]) =>
    key.startsWith(TRUST_PREFIX) ? Object.values((JSON.parse(text) as SourceTrust).waiting) : [],
  );

/** Whether a tool is writing or any version waits. If not, the sources needn't be read. */
const isAnythingHeld = (agreements: Agreements, projectRoot: string) =>
  trustIn(agreements, projectRoot).isChanging || waitingVersions(agreements).length > 0;

function mayRun(agreements: Agreements, projectRoot: string, name: string, version: string): boolean {
  const { agreed, waiting } = trustIn(agreements, projectRoot);
  return agreed.includes(version) || !(Object.hasOwn(waiting, name) || waitingVersions(agreements).includes(version));
}

/** Writes by tools and by hand take turns, so that the versions before and after a write show who has changed them. */
const inWriteOrder = createQueues();

/**
 * Runs a tool's write into the sources, or a revert. New code waits for the author's yes, unless it was allowed before.
 * `onWritten` gets the names of the changed folders.
 */
export const whileToolWrites = <Result>(
  projectRoot: string,
  write: () => Promise<Result>,
  onWritten?: (folders: string[]) => void,
): Promise<Result> =>
  inCompileOrder(projectRoot, () => inWriteOrder(projectRoot, () => holdChanges(projectRoot, write, onWritten)));

/** Like `whileToolWrites`, for a tool's command. It may take minutes, so the author can save files meanwhile. */
export const whileToolRuns = <Result>(projectRoot: string, run: () => Promise<Result>): Promise<Result> =>
  inCompileOrder(projectRoot, () => holdChanges(projectRoot, run));

async function holdChanges<Result>(
  projectRoot: string,
  change: () => Promise<Result>,
  onWritten?: (folders: string[]) => void,
): Promise<Result> {
  if ((await readTrust(projectRoot)).isChanging) await settle(projectRoot);
  const before = await readVersions(projectRoot);
  const agreements = await readAgreements();
  const running = Object.entries(before).flatMap(([name, version]) =>
    mayRun(agreements, projectRoot, name, version) ? version : [],
  );
  const trust = trustIn(agreements, projectRoot);
  await keepTrust(projectRoot, { ...trust, agreed: [...running, ...trust.agreed], isChanging: true });
  try {
    return await change();
  } finally {
    const after = await settle(projectRoot);
    onWritten?.(Object.keys({ ...before, ...after }).filter((name) => before[name] !== after[name]));
  }
}

followHandWrites((projectRoot, path, write) => {
  const [root, name = ''] = path.split('/');
  if (root !== EXTENSIONS_DEV_DIR) return write();
  return inWriteOrder(projectRoot, async () => {
    if (!(await readTrust(projectRoot)).isChanging) return write();
    const { [name]: before = '' } = await readVersions(projectRoot);
    await write();
    const { [name]: after = '' } = await readVersions(projectRoot);
    const { agreed, ...trust } = await readTrust(projectRoot);
    // An allowed version that the author has edited needs no new yes.
    if (agreed.includes(before)) await keepTrust(projectRoot, { ...trust, agreed: [after, ...agreed] });
  });
});

async function settle(projectRoot: string): Promise<Record<string, string>> {
  const versions = await readVersions(projectRoot);
  const { agreed } = await readTrust(projectRoot);
  const waiting = Object.entries(versions).filter(([, version]) => !agreed.includes(version));
  await keepTrust(projectRoot, { agreed, waiting: Object.fromEntries(waiting) });
  return versions;
}

/** Whether the folder has a tool's version that waits for the author's yes. Only call it inside `inCompileOrder`. */
export async function awaitsYes(projectRoot: string, folderPath: string): Promise<boolean> {
  if ((await readTrust(projectRoot)).isChanging) await settle(projectRoot);
  const agreements = await readAgreements();
  if (!isAnythingHeld(agreements, projectRoot)) return false;
  const name = folderName(folderPath);
  return !mayRun(agreements, projectRoot, name, (await readVersions(projectRoot))[name] ?? '');
}

/** Allows the sources that are in the folder now. Later versions written by a tool wait again. */
export async function agreeToSources(projectRoot: string, folderPath: string): Promise<void> {
  if (!isAnythingHeld(await readAgreements(), projectRoot)) return;
  const name = folderName(folderPath);
  const version = (await readVersions(projectRoot))[name];
  const { agreed, waiting, ...trust } = await readTrust(projectRoot);
  const { [name]: _, ...others } = waiting;
  if (version) await keepTrust(projectRoot, { ...trust, agreed: [version, ...agreed], waiting: others });
}
