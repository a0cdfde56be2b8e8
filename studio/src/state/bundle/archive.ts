/** The story's files as one ZIP archive. */
import { strToU8, Zip, ZipDeflate } from 'fflate';
import type { PloqSnapshot } from '#schema';
import { nextTask } from '#studio/platform/nextTask.ts';
import { assertLoadingScreenExportable } from '../export/loadingScreen.ts';
import { packPloqEntries } from './pack.ts';

export interface PackProgress {
  percent: number;
  /** Path of the entry that is being written. */
  currentFile: string | null;
}

/** The number of bytes compressed at a time. The page can handle input between two pieces. */
const PIECE = 1 << 20;

export async function packPloq(snapshot: PloqSnapshot, onProgress?: (progress: PackProgress) => void): Promise<Blob> {
  assertLoadingScreenExportable(snapshot);
  const files = [...packPloqEntries(snapshot)].map(([path, text]) => ({ path, bytes: strToU8(text) }));
  const total = files.reduce((sum, { bytes }) => sum + bytes.length, 0);
  const parts: Uint8Array<ArrayBuffer>[] = [];
  const archive = new Zip((error, part) => {
    if (error) throw error;
    parts.push(part);
  });

  let written = 0;
  for (const { path, bytes } of files) {
    const entry = new ZipDeflate(path);
    archive.add(entry);
    for (let start = 0; start === 0 || start < bytes.length; start += PIECE) {
      const piece = bytes.subarray(start, start + PIECE);
      entry.push(piece, start + PIECE >= bytes.length);
      written += piece.length;
      onProgress?.({ percent: (written / total) * 100, currentFile: path });
      if (piece.length === PIECE) await nextTask();
    }
  }
  archive.end();
  return new Blob(parts, { type: 'application/zip' });
}
