/** A work as a folder on the disk: made, opened, saved, imported and renamed. */
import { PloqLoadError, type PloqSnapshot } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import { createNewWork } from '../edits/newWork.ts';
import { normalizeRootKey } from '../files/assetResolvers.ts';
import { getProjectBridge, type ProjectMeta, type SnapshotRecovery } from '#studio/platform/desktopBridge.ts';
import { isKestrinPloqBundle } from '../bundle/siblingFormat.ts';
import { notifyLostFiles } from '../bundle/loadWarnings.ts';
import { collectLocalAssetReferences } from '../export/assetReferences.ts';
import { countMissingFiles } from '../files/missingFiles.ts';
import { refactorAssetPathsInSnapshot } from '../files/renamedPaths.ts';
import {
  CLOUD_DRAFT_MARKER,
  type CloudDraftManifest,
  getCloudDraftManifest,
  parseCloudDraftMarker,
  refreshCloudSignaturesIfNeeded,
  setCloudDraftManifest,
} from '../downloads/cloudDrafts.ts';
import { prepareChapterTexts } from '../bundle/chapterText.ts';
import { packPloqEntries } from '../bundle/pack.ts';
import { adaptKestrinPloqEntries } from '../bundle/siblingAdapter.ts';
import { restoreRuntimeExtensionSources } from '../files/extensionSources.ts';
import { tellOfKeptFiles, tellOfLastGoodFiles, tellOfOutsideChanges } from '../files/originals.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { commitEntriesDelta } from './entryBaseline.ts';
import { ingestStory, readSnapshotFromDisk } from './readProject.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { openOrGiveUp } from './wayOut.ts';

export interface OpenedProject {
  projectRoot: string;
  snapshot: PloqSnapshot;
}

const UNTITLED = '未命名作品';

// Saving

/** Runs a work's saves one after another, or a quick one could overtake the slow one before it. */
const inSaveOrder = createQueues();

/** Sends the changed story files; the main process installs them all or none. */
export async function saveSnapshotToProjectFolder(
  projectRoot: string,
  snapshot: PloqSnapshot,
  mayReplaceOutsideChanges = true,
): Promise<void> {
  try {
    await inSaveOrder(normalizeRootKey(projectRoot), async () => {
      await prepareChapterTexts(snapshot.chapters);
      await commitEntriesDelta(projectRoot, packPloqEntries(snapshot), async (...files) => {
        const saved = await getProjectBridge().commitSnapshot(...files, mayReplaceOutsideChanges);
        if (saved.originals) tellOfOutsideChanges(projectRoot, saved.originals);
        return saved;
      });
    });
  } catch (error) {
    const message = errorText(error);
    if (message.includes('章节数为 0')) logEmptyChapters(projectRoot, snapshot, message);
    throw error;
  }
}

/** Logs that a save was refused because the work has no chapters. */
function logEmptyChapters(projectRoot: string, { main, chapters }: PloqSnapshot, message: string): void {
  const { bundleId, title } = main.meta;
  const counts = `chapters=${chapters.length} mainChapters=${main.chapters.length}`;
  const detail = `${message} | bundleId=${bundleId} title=${title} ${counts}`;
  const entry = { level: 'error', op: 'save-guard-empty-chapters', projectRoot, detail };
  getProjectBridge()
    .logDiskOp(entry)
    .catch(() => undefined);
}

/** Stores the work's title for the start page; the folder keeps its name. */
export async function renameOpenedProject(projectRoot: string, title: string): Promise<string> {
  const bridge = getProjectBridge();
  const name = title.trim() || UNTITLED;
  const defaults = { bundleId: '', importedAt: Date.now(), schemaVersion: 1 };
  const meta: ProjectMeta = { ...defaults, ...(await bridge.readMeta(projectRoot)) };
  if (meta.title !== name) await bridge.writeMeta(projectRoot, { ...meta, title: name });
  await bridge.touchRecent(projectRoot, name);
  return name;
}

// The drafts folder

/** The drafts folder as last read or chosen in this window; "" before that. */
export const draftsDirectory = createSignalStore('');

export async function resolveDraftsDirectory(): Promise<string> {
  const folder = await getProjectBridge().getDraftsDirectory();
  draftsDirectory.set(folder);
  return folder;
}

/** Lets the author choose the drafts folder; null when cancelled. */
export async function changeDraftsDirectory(): Promise<string | null> {
  const bridge = getProjectBridge();
  const picked = await bridge.pickDraftsDirectory();
  if (!picked) return null;
  const folder = await bridge.setDraftsDirectory(picked);
  draftsDirectory.set(folder);
  return folder;
}

// New works

export async function createNewProjectFolder(title: string): Promise<OpenedProject> {
  const snapshot = createNewWork(title);
  const projectRoot = await createFolderFor(snapshot, title);
  await saveSnapshotToProjectFolder(projectRoot, snapshot);
  await listAsRecent(projectRoot, title);
  return { projectRoot, snapshot };
}

async function createFolderFor(snapshot: PloqSnapshot, title: string): Promise<string> {
  const drafts = await resolveDraftsDirectory();
  const meta = { bundleId: snapshot.main.meta.bundleId, title, importedAt: Date.now() };
  return getProjectBridge().createFolder(drafts, title, meta);
}

/** Imports a bundle. The page reads only its story, since the media may be larger than the page's memory. */
export async function parsePloqIntoNewProjectFolder(file: File): Promise<OpenedProject> {
  const bridge = getProjectBridge();
  const archive = bridge.getPathForFile(file);
  const bundle = await bridge.readBundle(archive);
  const texts = new Map(Object.entries(bundle.texts));
  const { snapshot } = await ingestStory(isKestrinPloqBundle(texts) ? adaptKestrinPloqEntries(texts) : texts);
  const { bundleId, title: ownTitle } = snapshot.main.meta;
  const title = ownTitle.trim() || bundleId || UNTITLED;
  const { nextSnapshot } = refactorAssetPathsInSnapshot(snapshot, bundle.renamed);
  const { projectRoot, lost } = await bridge.importBundle(archive, {
    title,
    meta: { bundleId, title, importedAt: Date.now() },
    story: Object.fromEntries(packPloqEntries(nextSnapshot)),
  });
  const damaged = new Set([...bundle.lost, ...lost]);
  if (damaged.size > 0) notifyLostFiles([...damaged]);
  const opened = await openProjectFolderAtPath(projectRoot, title);
  await tellOfMissingMedia(opened);
  return opened;
}

/** Warns of missing media: bundles that the studio exports contain the story only. */
async function tellOfMissingMedia({ projectRoot, snapshot }: OpenedProject): Promise<void> {
  const count = await countMissingFiles(projectRoot, collectLocalAssetReferences(snapshot));
  if (count === 0) return;
  const text = translate(
    'zip.without_media',
    '作品用到的 {count} 个素材文件不在作品包中。请向对方要整个作品文件夹，或导入素材后重新关联。',
    { count },
  );
  notify('warning', text, { duration: 30_000 });
}

// Opening

/** Lets the author choose a work's folder; null when cancelled. */
export async function pickProjectFolder(): Promise<{ projectRoot: string; title: string } | null> {
  const chosen = await getProjectBridge().pickExistingFolder();
  if (!chosen) return null;
  if (!chosen.meta) throw new Error('所选文件夹不是作品：其中没有可读取的 main.json');
  return { projectRoot: chosen.path, title: chosen.meta.title ?? '' };
}

export async function openExistingProjectFolder(): Promise<OpenedProject | null> {
  const chosen = await pickProjectFolder();
  if (!chosen) return null;
  return openOrGiveUp(chosen.projectRoot, openProjectFolderAtPath(chosen.projectRoot, chosen.title));
}

export async function openProjectFolderAtPath(folder: string, title: string): Promise<OpenedProject> {
  const bridge = getProjectBridge();
  const { projectRoot, checksums, ...recovery } = await bridge.recoverSnapshot(folder);
  tellOfRecovery(projectRoot, recovery);
  const snapshot = await readSnapshotFromDisk(bridge, projectRoot, checksums).catch(async (error: unknown) => {
    throw await explainDamagedFile(projectRoot, error);
  });
  const draft = await readCloudDraftManifest(projectRoot);
  if (draft) {
    setCloudDraftManifest(projectRoot, draft);
    // Offline the stored addresses are used.
    await refreshCloudSignaturesIfNeeded(projectRoot).catch(() => undefined);
  }
  await restoreRuntimeExtensionSources(projectRoot, snapshot.runtimeExtensions ?? [], bridge);
  await listAsRecent(projectRoot, title);
  return { projectRoot, snapshot };
}

/** Lists the work as recent. A failure is only logged: works must open even when the system disk is full. */
async function listAsRecent(projectRoot: string, title: string): Promise<void> {
  try {
    await getProjectBridge().touchRecent(projectRoot, title);
  } catch (error) {
    console.warn('[project] 最近作品列表未能写入:', error);
  }
}

function tellOfRecovery(projectRoot: string, { action, originals }: SnapshotRecovery): void {
  if (action === 'replay-install' && originals) tellOfOutsideChanges(projectRoot, originals);
  if (action !== 'restore-last-good') return;
  if (!originals) return tellOfLastGoodFiles();
  const text = translate(
    'save.restored',
    '作品文件已损坏，已恢复到上次保存时的状态。恢复前的文件保留在作品文件夹的 {folder} 中。',
    { folder: originals },
  );
  tellOfKeptFiles(text, projectRoot, originals);
}

/**
 * Names a damaged file, and says how to restore it if there is a copy. The file isn't restored by itself, since it may
 * hold newer edits than the copy.
 */
async function explainDamagedFile(projectRoot: string, error: unknown): Promise<unknown> {
  if (!(error instanceof PloqLoadError && error.cause instanceof SyntaxError)) return error;
  const file = error.path;
  const text = (await getProjectBridge().pathExists(`${projectRoot}/.HV/last-good/${file}`))
    ? translate(
        'save.damaged_with_copy',
        '作品文件 {file} 已损坏。把它移出作品文件夹后再打开作品，即可恢复上次保存时的内容。',
        { file },
      )
    : translate('save.damaged', '作品文件 {file} 已损坏，无法读取。', { file });
  return new Error(text, { cause: error });
}

/** The marker of a cloud draft; null for an ordinary project and for an unreadable marker. */
async function readCloudDraftManifest(projectRoot: string): Promise<CloudDraftManifest | null> {
  try {
    const text = await getProjectBridge().readTextFileIfExists(`${projectRoot}/${CLOUD_DRAFT_MARKER}`);
    return text === null ? null : parseCloudDraftMarker(text);
  } catch {
    return null;
  }
}

/** Lets the start page know which of its works are cloud drafts. */
export async function preloadCloudDraftManifest(projectRoots: string[]): Promise<void> {
  const unknown = projectRoots.filter((projectRoot) => !getCloudDraftManifest(projectRoot));
  await Promise.all(
    unknown.map(async (projectRoot) => {
      const draft = await readCloudDraftManifest(projectRoot);
      if (draft) setCloudDraftManifest(projectRoot, draft);
    }),
  );
}
