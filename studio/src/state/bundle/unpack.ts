import { strFromU8, unzipSync } from 'fflate';
import {
  ingestPloqEntries,
  isPloqSnapshotRelPath,
  normalizePloqRelPath,
  PloqLoadError,
  type PloqSnapshot,
} from '#schema';
import {
  healInteractionLayerBindings,
  isKestrinPloqBundle,
  notifyPloqLoadWarning,
  schemaErrorToDetails,
  shouldSkipImportedSidecar,
  zipEntryName,
} from '../../auth/bundleFiles.ts';
import { adaptKestrinPloqEntries } from './siblingAdapter.ts';
import { replaceBrowserPloqSidecars } from './sidecars.ts';

export interface UnpackedBundle {
  /** The story files. */
  texts: Map<string, string>;
  /** Everything else: the media that the bundle carries. */
  binaries: Map<string, Uint8Array>;
}

/** Entries that cannot be read, and those whose names lead out of the work or into its system folder, are left out. */
export async function unzipPloqZip(archive: Uint8Array): Promise<UnpackedBundle> {
  const bundle: UnpackedBundle = { texts: new Map(), binaries: new Map() };
  for (const [name, bytes] of Object.entries(readArchive(archive))) {
    const path = storedPath(name)!;
    if (isPloqSnapshotRelPath(path)) bundle.texts.set(path, strFromU8(bytes));
    else bundle.binaries.set(path, bytes);
  }
  return bundle;
}

/** The ZIP reader gives up the whole archive at a damaged entry: that one is passed over the next time. */
function readArchive(archive: Uint8Array): Record<string, Uint8Array> {
  const damaged = new Set<number>();
  for (;;) {
    let position = -1;
    try {
      return unzipSync(archive, { filter: ({ name }) => !damaged.has(++position) && storedPath(name) !== null });
    } catch (error) {
      if (position < 0 || damaged.has(position)) throw error;
      damaged.add(position);
    }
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
  return healInteractionLayerBindings(snapshot);
}

function readStory(texts: ReadonlyMap<string, string>): PloqSnapshot {
  try {
    return ingestPloqEntries(Object.fromEntries(texts), { onWarning: notifyPloqLoadWarning });
  } catch (error) {
    if (!(error instanceof PloqLoadError)) throw error;
    throw Object.assign(new Error(error.message, { cause: error }), { ploqDetails: schemaErrorToDetails(error) });
  }
}
