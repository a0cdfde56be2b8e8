/*
 * Opens a bundle in a plain browser: the archive is split into story texts and binaries, the texts
 * are adapted if the manifest's `kind` calls for it, and the snapshot is read from them. The
 * previous work's media are replaced only after that reading has succeeded. A damaged entry is
 * left out with a notice, while an unreadable archive or story rejects the whole import.
 */
import {
  ingestPloqEntries,
  isPloqSnapshotRelPath,
  normalizePloqRelPath,
  PloqLoadError,
  type PloqSnapshot,
  shouldSkipImportedSidecar,
  zipEntryName,
} from '#schema';
import { healVoiceLayerSnapshot } from '#core';
import { isKestrinPloqBundle } from './siblingFormat.ts';
import { notifyLostFiles, notifyPloqLoadWarning } from './loadWarnings.ts';
import { adaptKestrinPloqEntries } from './siblingAdapter.ts';
import { replaceBrowserPloqSidecars } from './sidecars.ts';
import { nextTask } from '#studio/platform/nextTask.ts';
import { listZipEntries } from './zipEntries.ts';

export interface UnpackedBundle {
  /** The story files. */
  texts: Map<string, string>;
  /** The other files, such as media. */
  binaries: Map<string, Uint8Array>;
}

const LARGE = 1 << 20;

/** Unpacks a bundle. Damaged entries and entries with unsafe paths are left out, with a notice. */
export async function unzipPloqZip(archive: Uint8Array): Promise<UnpackedBundle> {
  const bundle: UnpackedBundle = { texts: new Map(), binaries: new Map() };
  const lost: string[] = [];
  for (const entry of listZipEntries(archive)) {
    const name = zipEntryName(entry.name);
    if (name.endsWith('/')) continue;
    try {
      // Stands before the path check, so an entry skipped here is not reported as lost.
      if (shouldSkipImportedSidecar(name)) continue;
      const path = normalizePloqRelPath(name);
      const bytes = entry.read();
      if (isPloqSnapshotRelPath(path)) bundle.texts.set(path, new TextDecoder().decode(bytes));
      else bundle.binaries.set(path, bytes);
      // After an entry of more than 1 MiB the page gets a turn before the next one.
      if (bytes.length > LARGE) await nextTask();
    } catch {
      lost.push(name);
    }
  }
  if (lost.length > 0) notifyLostFiles(lost);
  return bundle;
}

/** Reads a bundle in a plain browser. Its media are kept in memory until another work is opened. */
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
    // Only the reader's own errors get `ploqDetails`; others pass through unchanged.
    if (!(error instanceof PloqLoadError)) throw error;
    throw Object.assign(new Error(error.message, { cause: error }), { ploqDetails: error.toDetails() });
  }
}
