import {
  ingestPloqEntries,
  isPloqSnapshotRelPath,
  normalizePloqRelPath,
  PloqLoadError,
  type PloqSnapshot,
} from '#schema';
import { healVoiceLayerSnapshot } from '#core';
import { isKestrinPloqBundle } from './siblingFormat.ts';
import { notifyDamagedFiles, notifyPloqLoadWarning } from './loadWarnings.ts';
import { shouldSkipImportedSidecar, zipEntryName } from './entryPaths.ts';
import { adaptKestrinPloqEntries } from './siblingAdapter.ts';
import { replaceBrowserPloqSidecars } from './sidecars.ts';
import { nextTask } from '#studio/platform/nextTask.ts';
import { listZipEntries, type ZipEntry } from './zipEntries.ts';

export interface UnpackedBundle {
  /** The story files. */
  texts: Map<string, string>;
  /** Everything else: the media that the bundle carries. */
  binaries: Map<string, Uint8Array>;
}

const LARGE = 1 << 20;

/** Damaged entries, and those whose names lead out of the work or into its system folder, are left out. */
export async function unzipPloqZip(archive: Uint8Array): Promise<UnpackedBundle> {
  const bundle: UnpackedBundle = { texts: new Map(), binaries: new Map() };
  const damaged: string[] = [];
  for (const entry of listZipEntries(archive)) {
    const path = storedPath(entry.name);
    if (path === null) continue;
    const bytes = readIfWhole(entry);
    if (!bytes) damaged.push(path);
    else if (isPloqSnapshotRelPath(path)) bundle.texts.set(path, new TextDecoder().decode(bytes));
    else bundle.binaries.set(path, bytes);
    if (bytes && bytes.length > LARGE) await nextTask();
  }
  if (damaged.length > 0) notifyDamagedFiles(damaged);
  return bundle;
}

function readIfWhole(entry: ZipEntry): Uint8Array | null {
  try {
    return entry.read();
  } catch {
    return null;
  }
}

/** Null for a folder and for what may not be taken over. */
function storedPath(entryName: string): string | null {
  const name = zipEntryName(entryName);
  if (name.endsWith('/')) return null;
  try {
    return shouldSkipImportedSidecar(name) ? null : normalizePloqRelPath(name);
  } catch {
    return null;
  }
}

/** Opens a bundle in a plain browser, where its media live as long as the page. */
export async function loadPloqBundle(file: Blob): Promise<PloqSnapshot> {
  const { texts, binaries } = await unzipPloqZip(new Uint8Array(await file.arrayBuffer()));
  const snapshot = readStory(isKestrinPloqBundle(texts) ? adaptKestrinPloqEntries(texts) : texts);
  replaceBrowserPloqSidecars(binaries);
  return healVoiceLayerSnapshot(snapshot);
}

function readStory(texts: ReadonlyMap<string, string>): PloqSnapshot {
  try {
    return ingestPloqEntries(Object.fromEntries(texts), { onWarning: notifyPloqLoadWarning });
  } catch (error) {
    if (!(error instanceof PloqLoadError)) throw error;
    throw Object.assign(new Error(error.message, { cause: error }), { ploqDetails: error.toDetails() });
  }
}
