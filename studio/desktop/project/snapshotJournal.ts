// Saves the story files of a work so that a crash, a full disk or a power cut at any moment leaves either the old story
// or the new one. A save is staged whole in a hidden folder and marked ready before the first live file changes. If it
// is interrupted after that, the next save or the next opening finishes it. A copy of the last good story is kept, in
// case other programs damage the live files.
import fs from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isPloqSnapshotRelPath, normalizePloqRelPath } from '#schema/ploq/storyPaths.ts';
import { createQueues } from '../bridge/queue.ts';
import type { OpenedSnapshot, SavedSnapshot, SnapshotRecovery } from '../bridge/records.ts';
import { newOriginalsFolder, ORIGINALS_DIR, SYSTEM_DIR } from './projectMeta.ts';
import {
  assertSameWork,
  beginWatch,
  findOutsideChanges,
  isWatched,
  noteOwnText,
  noteSaved,
  ownChecksums,
  ownWorkIds,
} from './outsideChanges.ts';
import { inTurn } from './saveTurns.ts';
import {
  chapterReferences,
  copyStoryFile,
  entriesIn,
  exists,
  isChapter,
  listStoryFiles,
  MAIN_FILE,
  namedFiles,
  parseRecord,
  readMain,
  readOwnFile,
  refuseLink,
  SnapshotJournalError,
  workIdIn,
} from './storyFiles.ts';
import {
  dropMarkedFolder,
  forAll,
  makeFolder,
  moveFileAtomicStrict,
  renameWithRetries,
  writeFileAtomicStrict,
  writeFileFlushed,
} from './strictWrite.ts';

const INCOMING_DIR = 'incoming';
const LAST_GOOD_DIR = 'last-good';
const LAST_GOOD_NEXT_DIR = 'last-good.next';
const LAST_GOOD_BAK_DIR = 'last-good.bak';
const MANIFEST_FILE = 'MANIFEST';
const READY_FILE = 'READY';
const COMPLETE_FILE = 'COMPLETE';
/** Holds a newer save while an older one that could not be installed still lies in the staging folder. */
const INCOMING_NEXT_DIR = 'incoming.next';
/** The suffix of a staged file's second copy, which is meant for the last good story. */
const COPY_SUFFIX = '.copy';
const JOURNAL_FOLDERS = [
  ORIGINALS_DIR,
  INCOMING_DIR,
  INCOMING_NEXT_DIR,
  LAST_GOOD_DIR,
  LAST_GOOD_NEXT_DIR,
  LAST_GOOD_BAK_DIR,
];

function journalPaths(projectRoot: string) {
  const at = (name: string) => join(projectRoot, SYSTEM_DIR, name);
  return {
    incoming: at(INCOMING_DIR),
    ready: join(at(INCOMING_DIR), READY_FILE),
    incomingNext: at(INCOMING_NEXT_DIR),
    lastGood: at(LAST_GOOD_DIR),
    lastGoodNext: at(LAST_GOOD_NEXT_DIR),
    lastGoodBak: at(LAST_GOOD_BAK_DIR),
  };
}

const inOrder = createQueues();

/** Runs a task after earlier saves of this studio, and in turn with those of other studios. */
const inProjectOrder = <Result>(projectRoot: string, work: () => Promise<Result>): Promise<Result> =>
  inOrder(projectRoot, () => inTurn(projectRoot, work));

/**
 * Saves a work's changed story files. `manifestPaths` lists all story files; chapters that it leaves out are deleted.
 */
export const commitSnapshot = (
  projectRoot: string,
  entries: Record<string, string>,
  manifestPaths?: string[],
  mayReplaceOutsideChanges = true,
): Promise<SavedSnapshot> =>
  inProjectOrder(projectRoot, () =>
    commitSnapshotUnqueued(projectRoot, entries, manifestPaths, mayReplaceOutsideChanges),
  );

/** Finishes or drops an interrupted save and mends a damaged story. Call before a work is read. */
export const recoverSnapshot = (projectRoot: string): Promise<OpenedSnapshot> =>
  inProjectOrder(projectRoot, () => openSnapshot(projectRoot));

/**
 * Identifies what somebody else has changed in the story since it was read or saved here; null without changes. Fails
 * if the folder now holds another work.
 */
export const markOutsideChanges = (projectRoot: string): Promise<string | null> =>
  inOrder(projectRoot, async () => {
    // This check runs alone, before the parallel reads: on a drive that hangs, only one thread is held.
    await assertSameWork(projectRoot);
    const main = await readMain(projectRoot);
    const foreign = main && (await findOutsideChanges(projectRoot, [MAIN_FILE, ...namedFiles(main)]));
    return foreign?.size ? [...foreign].join() : null;
  });

/** Settles when no save is under way: the application may end then. */
export const savesEnd = (): Promise<unknown> => inOrder.idle();

async function commitSnapshotUnqueued(
  projectRoot: string,
  entries: Record<string, string>,
  manifestPaths: string[] | undefined,
  mayReplaceOutsideChanges: boolean,
): Promise<SavedSnapshot> {
  const { incoming, incomingNext, lastGood } = journalPaths(projectRoot);
  const story = normalizeEntries(entries);
  const manifest = resolveManifestPaths(story, manifestPaths);
  const [folders, live] = await Promise.all([findJournalFolders(projectRoot), listStoryFiles(projectRoot, manifest)]);
  await assertSameWork(projectRoot);
  if (!manifest.some(isChapter) && (await countChapters(projectRoot)) > 0) {
    throw new SnapshotJournalError('拒绝保存：待写入章节数为 0，但磁盘工程已有章节');
  }
  const lost = await findLostFiles(projectRoot, live, story, manifest);
  const wasInterrupted = folders.has(INCOMING_DIR) || folders.has(INCOMING_NEXT_DIR);
  const isWhole = manifest.every((path) => story.has(path));
  const earlier = wasInterrupted ? await finishEarlierSave(projectRoot, live, isWhole) : { originals: null };

  const [dirty, isInStep] = await Promise.all([
    selectDirtyEntries(projectRoot, story),
    !earlier.isStuck && lost.length === 0 && isLastGoodInStep(projectRoot),
  ]);
  const changed = [...dirty.keys()];
  if (changed.length === 0 && !earlier.isStuck) {
    if (!(await exists(lastGood))) await copyLiveToLastGood(projectRoot);
    return { originals: earlier.originals };
  }
  const replaced = [...changed, ...orphansAmong(live, manifest)];
  if (!mayReplaceOutsideChanges && (await findOutsideChanges(projectRoot, replaced)).size > 0) {
    return { originals: null, isRefused: true };
  }
  const noteOwnTexts = () => dirty.forEach((text, path) => noteOwnText(projectRoot, path, text));
  noteOwnTexts();
  const staging = earlier.isStuck ? incomingNext : incoming;
  await stageIncoming(staging, dirty, manifest, ownWorkIds(projectRoot), isInStep);
  if (earlier.isStuck) await settleIncoming(projectRoot);
  // Staging takes a while, in which a sync may bring another version, or another work.
  await assertSameWork(projectRoot);
  const originals = await keepOutsideChanges(projectRoot, replaced);
  // `noteSaved` keeps the texts noted last. They must be the texts of this save, not the copied originals.
  if (originals) noteOwnTexts();
  const present = wasInterrupted ? await listStoryFiles(projectRoot, manifest) : live;
  await install(projectRoot, changed, manifest, present);
  if (isInStep) {
    await updateLastGoodFromDelta(projectRoot, changed, manifest);
  } else {
    await bringBackMissingFiles(projectRoot);
    await copyLiveToLastGood(projectRoot);
  }
  if (isWatched(projectRoot)) noteSaved(projectRoot, changed);
  else await beginWatch(projectRoot, manifest);
  await discardIncoming(projectRoot);
  return { originals: originals ?? earlier.originals };
}

async function openSnapshot(projectRoot: string): Promise<OpenedSnapshot> {
  const recovery = await recoverSnapshotUnqueued(projectRoot);
  const main = await readMain(projectRoot);
  // Only the named chapters are the studio's own. A sync may have added conflict copies.
  await beginWatch(projectRoot, main ? [MAIN_FILE, ...namedFiles(main)] : []);
  return { ...recovery, checksums: ownChecksums(projectRoot) };
}

async function recoverSnapshotUnqueued(projectRoot: string): Promise<SnapshotRecovery> {
  const [folders] = await Promise.all([findJournalFolders(projectRoot), listStoryFiles(projectRoot)]);
  await settleLastGoodDirs(projectRoot);
  await moveAsideOfAnotherWork(projectRoot, journalPaths(projectRoot).lastGood);
  const wasInterrupted = folders.has(INCOMING_DIR) || folders.has(INCOMING_NEXT_DIR);
  if (wasInterrupted) {
    await settleIncoming(projectRoot);
    const { ready, lastGood } = journalPaths(projectRoot);
    if (await exists(ready)) {
      // Files that are yet to be replaced should match the last good copy; else somebody else has changed them.
      await beginWatch(projectRoot, await listStoryFiles(lastGood), lastGood);
      const originals = await finishInstall(projectRoot);
      return { action: 'replay-install', ...(originals && { originals }) };
    }
    await discardIncoming(projectRoot);
  }
  const restored = await maybeRestoreLastGoodIfLiveBroken(projectRoot);
  return restored ?? { action: wasInterrupted ? 'discard-incoming' : 'none' };
}

// Checking the paths and texts of a save

/** The normalized path, or null for a safe path that is no story file. */
function assertSafeRelPath(relPath: string): string | null {
  try {
    return isPloqSnapshotRelPath(relPath) ? normalizePloqRelPath(relPath) : null;
  } catch (error) {
    throw new SnapshotJournalError((error as Error).message);
  }
}

function normalizeEntries(entries: Record<string, string>): Map<string, string> {
  const story = new Map<string, string>();
  for (const [key, text] of Object.entries(entries)) {
    if (typeof text !== 'string') throw new SnapshotJournalError(`条目不是文本: ${key}`);
    const path = assertSafeRelPath(key);
    if (path) story.set(path, text);
  }
  return story;
}

function resolveManifestPaths(story: Map<string, string>, manifestPaths?: string[]): string[] {
  const paths = (manifestPaths ?? [...story.keys()]).map(assertSafeRelPath).filter((path) => path !== null);
  if (!paths.includes(MAIN_FILE)) throw new SnapshotJournalError('缺少 main.json');
  return paths;
}

/** The names in the system folder. Fails if a journal folder is a link, which could lead out of the work. */
async function findJournalFolders(projectRoot: string): Promise<Set<string>> {
  const [own, system] = await Promise.all([entriesIn(projectRoot), entriesIn(join(projectRoot, SYSTEM_DIR))]);
  if (!own) throw new SnapshotJournalError(`作品文件夹不存在或无法访问: ${projectRoot}`);
  own.filter(({ name }) => name === SYSTEM_DIR).forEach(refuseLink);
  system?.filter(({ name }) => JOURNAL_FOLDERS.includes(name)).forEach(refuseLink);
  return new Set(system?.map(({ name }) => name));
}

/**
 * Story files that are neither in this save nor on the disk any more, but still in a copy. Fails if no copy has them
 * either: the story would be reported as saved, but wouldn't be whole.
 */
async function findLostFiles(
  projectRoot: string,
  live: string[],
  story: Map<string, string>,
  manifest: string[],
): Promise<string[]> {
  const present = new Set(live);
  const lost = manifest.filter((path) => !story.has(path) && !present.has(path));
  if (lost.length === 0) return lost;
  const { lastGood, incoming, incomingNext } = journalPaths(projectRoot);
  const folders = [lastGood, incoming, incomingNext];
  const copies = new Set((await Promise.all(folders.map((folder) => listStoryFiles(folder, manifest)))).flat());
  const gone = lost.find((path) => !copies.has(path));
  if (gone) throw new SnapshotJournalError(`作品文件已丢失: ${gone}`);
  return lost;
}

async function countChapters(folder: string): Promise<number> {
  const main = await readMain(folder);
  return main ? chapterReferences(main).length : 0;
}

// Staging and installing

/** Finds the texts that differ from the files. Each is encoded once, for comparing, hashing and writing it. */
async function selectDirtyEntries(projectRoot: string, story: Map<string, string>): Promise<Map<string, Buffer>> {
  const dirty = new Map<string, Buffer>();
  await forAll(story, async ([path, text]) => {
    const content = Buffer.from(text);
    const live = await readOwnFile(join(projectRoot, path)).catch(() => null);
    if (!live?.equals(content)) dirty.set(path, content);
  });
  return dirty;
}

/** Stages a save and marks it ready. `withCopies` writes a second copy of each file for the last good story. */
async function stageIncoming(
  folder: string,
  files: Map<string, string | Uint8Array>,
  manifest: string[],
  workIds: string[] = [],
  withCopies = false,
): Promise<void> {
  const write = ([path, content]: readonly [string, string | Uint8Array]) =>
    writeFileFlushed(join(folder, path), content);
  await makeFolder(join(folder, 'chapters'));
  await forAll([...files, [MANIFEST_FILE, serializeIncomingManifest(manifest, workIds)] as const], write);
  const copies = withCopies ? [...files].map(([path, content]) => [path + COPY_SUFFIX, content] as const) : [];
  await forAll([[READY_FILE, timeMark()] as const, ...copies], write);
}

const serializeIncomingManifest = (paths: string[], workIds: string[]): string =>
  JSON.stringify({ version: 1, paths, workIds });

async function readIncomingManifest(projectRoot: string, staged: string[]): Promise<string[]> {
  const { incoming } = journalPaths(projectRoot);
  const content = await readOwnFile(join(incoming, MANIFEST_FILE));
  if (content) {
    const paths = parseRecord(content)?.paths;
    return Array.isArray(paths) && paths.every((path) => typeof path === 'string') ? paths : [];
  }
  // Without a manifest, `main.json` names the files: the staging may hold only some of the chapters.
  const main = (await readMain(incoming)) ?? (await readMain(projectRoot));
  return main ? [...staged, ...namedFiles(main)] : [];
}

/**
 * Installs a staged save: the files still in the staging folder are those that haven't been installed yet.
 * Returns the folder with copies of files that somebody else had changed, or null.
 */
async function installIncoming(projectRoot: string): Promise<string | null> {
  const { incoming, ready } = journalPaths(projectRoot);
  if (!(await exists(ready))) throw new SnapshotJournalError('installIncoming 要求 READY 已存在');
  const staged = await listStoryFiles(incoming);
  const manifest = await readIncomingManifest(projectRoot, staged);
  const live = await listStoryFiles(projectRoot, manifest);
  const originals = await keepOutsideChanges(projectRoot, [...staged, ...orphansAmong(live, manifest)]);
  await install(projectRoot, staged, manifest, live);
  return originals;
}

/** Moves staged files over the live ones, `main.json` last, then deletes chapters that the manifest doesn't list. */
async function install(projectRoot: string, staged: string[], manifest: string[], live: string[]): Promise<void> {
  const { incoming } = journalPaths(projectRoot);
  if (!live.some(isChapter)) await makeFolder(join(projectRoot, 'chapters'));
  for (const path of [...staged.filter((path) => path !== MAIN_FILE), ...staged.filter((path) => path === MAIN_FILE)]) {
    await moveFileAtomicStrict(join(incoming, path), join(projectRoot, path));
  }
  for (const path of orphansAmong([...live, ...staged], manifest))
    await fs.rm(join(projectRoot, path), { force: true });
}

/** Chapters that the manifest doesn't list. If it lists none at all it is likely damaged, so nothing is deleted. */
const orphansAmong = (live: string[], manifest: string[]): string[] =>
  manifest.some(isChapter) ? live.filter((path) => isChapter(path) && !manifest.includes(path)) : [];

/** Installs a staged save that a crash or a failure left behind, and renews the last good copy. */
async function finishInstall(projectRoot: string): Promise<string | null> {
  const originals = await installIncoming(projectRoot);
  await bringBackMissingFiles(projectRoot);
  await copyLiveToLastGood(projectRoot);
  await discardIncoming(projectRoot);
  return originals;
}

/**
 * Finishes or drops an interrupted save, so that the new one starts from a whole story. An interrupted save that can't
 * be finished may only be replaced by a save of all files.
 */
async function finishEarlierSave(
  projectRoot: string,
  live: string[],
  isWhole: boolean,
): Promise<{ originals: string | null; isStuck?: boolean }> {
  const originals = await keepOutsideChanges(projectRoot, live);
  await settleIncoming(projectRoot);
  if (!(await exists(journalPaths(projectRoot).ready))) {
    await discardIncoming(projectRoot);
    return { originals };
  }
  try {
    await finishInstall(projectRoot);
    return { originals };
  } catch (error) {
    if (!isWhole) throw error;
    return { originals, isStuck: true };
  }
}

/** Replaces a save that can't be installed with the newer one. If the newer one is incomplete, it is deleted. */
async function settleIncoming(projectRoot: string): Promise<void> {
  const { incoming, incomingNext } = journalPaths(projectRoot);
  for (const folder of [incoming, incomingNext]) await moveAsideOfAnotherWork(projectRoot, folder);
  if (!(await exists(incomingNext))) return;
  if (await exists(join(incomingNext, READY_FILE))) {
    await dropMarkedFolder(incoming, READY_FILE);
    await renameWithRetries(incomingNext, incoming);
  } else {
    await dropMarkedFolder(incomingNext, READY_FILE);
  }
}

/**
 * Moves an interrupted save or last good copy to the originals if it is of another work: version control may have
 * changed the story, but not the hidden folder.
 */
async function moveAsideOfAnotherWork(projectRoot: string, folder: string): Promise<void> {
  const manifest = parseRecord(await readOwnFile(join(folder, MANIFEST_FILE)));
  const workIds = manifest?.workIds ?? [workIdIn(await readMain(folder))].filter(Boolean);
  const live = workIdIn(await readMain(projectRoot));
  if (!live || !Array.isArray(workIds) || workIds.length === 0 || workIds.includes(live)) return;
  const originals = join(projectRoot, newOriginalsFolder());
  await makeFolder(originals);
  await renameWithRetries(folder, join(originals, basename(folder)));
}

const discardIncoming = (projectRoot: string) => dropMarkedFolder(journalPaths(projectRoot).incoming, READY_FILE);

// The last good copy

/**
 * Whether the last good copy holds the story as this studio last read or saved it: it has the live `main.json`, whose
 * checksums fit.
 */
async function isLastGoodInStep(projectRoot: string): Promise<boolean> {
  const folders = [projectRoot, journalPaths(projectRoot).lastGood];
  const [live, copy] = await Promise.all(
    folders.map((folder) => readOwnFile(join(folder, MAIN_FILE)).catch(() => null)),
  );
  if (!live || !copy?.equals(live)) return false;
  const found = ownChecksums(projectRoot);
  return Object.entries(parseRecord(live)?.checksums ?? {}).every(([path, checksum]) => found[path] === checksum);
}

async function copyLiveToLastGood(projectRoot: string): Promise<void> {
  const { lastGoodNext } = journalPaths(projectRoot);
  await dropMarkedFolder(lastGoodNext, COMPLETE_FILE);
  await makeFolder(lastGoodNext);
  await forAll(await listStoryFiles(projectRoot), (path) => copyStoryFile(projectRoot, lastGoodNext, path));
  await writeFileFlushed(join(lastGoodNext, COMPLETE_FILE), timeMark());
  await promoteLastGoodNext(projectRoot);
}

/**
 * Puts the changed files into the last good copy. A crash in between does no harm: the live story is whole by now, and
 * since the staging is still marked ready, the next opening makes the copy anew.
 */
async function updateLastGoodFromDelta(projectRoot: string, changed: string[], manifest: string[]): Promise<void> {
  const { incoming, lastGood } = journalPaths(projectRoot);
  const copied = await listStoryFiles(lastGood, manifest);
  const stays = (path: string) => !isChapter(path) || manifest.includes(path);
  if (!copied.some(isChapter)) await makeFolder(join(lastGood, 'chapters'));
  for (const path of changed.filter(stays)) {
    await moveFileAtomicStrict(join(incoming, path + COPY_SUFFIX), join(lastGood, path));
  }
  for (const path of copied) if (!stays(path)) await fs.rm(join(lastGood, path), { force: true });
  const missing = manifest.filter((path) => !copied.includes(path) && !changed.includes(path));
  await forAll(missing, (path) => copyStoryFile(projectRoot, lastGood, path));
}

async function promoteLastGoodNext(projectRoot: string): Promise<void> {
  const { lastGood, lastGoodNext, lastGoodBak } = journalPaths(projectRoot);
  if (await exists(lastGood)) {
    await dropMarkedFolder(lastGoodBak, COMPLETE_FILE);
    await renameWithRetries(lastGood, lastGoodBak);
  }
  try {
    await renameWithRetries(lastGoodNext, lastGood);
  } catch (error) {
    if (!(await exists(lastGood))) await renameWithRetries(lastGoodBak, lastGood).catch(() => undefined);
    throw error;
  }
  await dropMarkedFolder(lastGoodBak, COMPLETE_FILE);
}

async function settleLastGoodDirs(projectRoot: string): Promise<void> {
  const { lastGood, lastGoodNext, lastGoodBak } = journalPaths(projectRoot);
  if (await exists(join(lastGoodNext, COMPLETE_FILE))) await promoteLastGoodNext(projectRoot);
  else if (await exists(lastGoodNext)) await dropMarkedFolder(lastGoodNext, COMPLETE_FILE);
  if (!(await exists(lastGoodBak))) return;
  if (await exists(lastGood)) await dropMarkedFolder(lastGoodBak, COMPLETE_FILE);
  else await renameWithRetries(lastGoodBak, lastGood);
}

// Mending a damaged story

/** Restores missing story files from the last good copy. */
async function bringBackMissingFiles(projectRoot: string): Promise<void> {
  const { lastGood } = journalPaths(projectRoot);
  const main = await readMain(projectRoot);
  if (!main) return;
  for (const path of namedFiles(main)) {
    if (!(await exists(join(projectRoot, path)))) await copyStoryFile(lastGood, projectRoot, path);
  }
}

/** Mends a damaged story from the last good copy: at first only missing files, since live ones may be newer. */
async function maybeRestoreLastGoodIfLiveBroken(projectRoot: string): Promise<SnapshotRecovery | null> {
  const { lastGood } = journalPaths(projectRoot);
  if (!(await needsLastGoodRestore(projectRoot, lastGood))) return null;
  if ((await listStoryFiles(lastGood)).length === 0) return null;
  await bringBackMissingFiles(projectRoot);
  if (!(await needsLastGoodRestore(projectRoot, lastGood))) return { action: 'restore-last-good' };

  const live = await listStoryFiles(projectRoot);
  const originals = await keepOriginals(projectRoot, live);
  await restoreLastGood(projectRoot);
  return { action: 'restore-last-good', ...(live.length > 0 && { originals }) };
}

/** Copies files that somebody else has written, before they are replaced or deleted. Returns the copies' folder. */
async function keepOutsideChanges(projectRoot: string, paths: string[]): Promise<string | null> {
  const foreign = await findOutsideChanges(projectRoot, paths);
  return foreign.size > 0 ? keepOriginals(projectRoot, [...foreign.keys()]) : null;
}

/** Copies live files that are about to be replaced or deleted, and returns the folder of the copies. */
async function keepOriginals(projectRoot: string, paths: string[]): Promise<string> {
  const originals = newOriginalsFolder();
  await forAll(paths, async (path) => {
    const content = await readOwnFile(join(projectRoot, path));
    if (!content) return;
    await writeFileAtomicStrict(join(projectRoot, originals, path), content);
    // The text counts as known from now on, so it isn't copied again.
    noteOwnText(projectRoot, path, content);
  });
  return originals;
}

/** Whether `main.json` is damaged, a story file is missing, or all chapters are lost while the copy has some. */
async function needsLastGoodRestore(projectRoot: string, lastGood: string): Promise<boolean> {
  if (!(await exists(join(projectRoot, MAIN_FILE)))) return true;
  const main = await readMain(projectRoot);
  if (!main) return true;
  if (chapterReferences(main).length === 0 && (await countChapters(lastGood)) > 0) return true;
  const present = await Promise.all(namedFiles(main).map((path) => exists(join(projectRoot, path))));
  return present.includes(false);
}

/** Installs the last good copy like any other save, so that the next opening finishes it after a crash. */
async function restoreLastGood(projectRoot: string): Promise<void> {
  const { incoming, lastGood } = journalPaths(projectRoot);
  const files = new Map<string, Uint8Array>();
  for (const path of await listStoryFiles(lastGood)) {
    const content = await readOwnFile(join(lastGood, path));
    if (content) files.set(path, content);
  }
  await discardIncoming(projectRoot);
  await stageIncoming(incoming, files, [...files.keys()]);
  await installIncoming(projectRoot);
  await discardIncoming(projectRoot);
}

/** The content of marker files, which nobody reads: only their presence counts. */
const timeMark = (): string => `${Date.now()}\n`;
