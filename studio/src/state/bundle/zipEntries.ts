/*
 * Lists what a ZIP archive in memory holds and unpacks an entry when its read function is called.
 * A backward search finds the end record, which gives the number of entries and the start of the
 * directory; each directory header then yields a name and the fields needed to reach the data. A
 * broken directory fails the whole listing, while damage in one entry's data comes to light when
 * that entry is read.
 */
import { inflateSync } from 'fflate';
import { translate } from '#studio/i18n/language.tsx';

export interface ZipEntry {
  name: string;
  read: () => Uint8Array;
}

const END_RECORD = { signature: 0x06054b50, size: 22, maxComment: 0xffff };
const DIRECTORY_SIGNATURE = 0x02014b50;
const LOCAL_SIGNATURE = 0x04034b50;
const STORED = 0;
const DEFLATED = 8;

/**
 * Lists the entries of a ZIP archive without unpacking them. The caller reads them one by one, so a damaged entry
 * doesn't affect the others, and the page can handle input in between.
 */
export function listZipEntries(archive: Uint8Array): ZipEntry[] {
  const view = new DataView(archive.buffer, archive.byteOffset, archive.byteLength);
  const end = findEndRecord(view);
  const count = view.getUint16(end + 10, true);
  const entries: ZipEntry[] = [];
  for (let at = view.getUint32(end + 16, true); entries.length < count;) {
    // The fixed part of a header takes 46 bytes and must lie before the end record. This also
    // stops the walk when the count promises more entries than the directory holds.
    if (at + 46 > end || view.getUint32(at, true) !== DIRECTORY_SIGNATURE) throw invalidArchive();
    const nameEnd = at + 46 + view.getUint16(at + 28, true);
    const header = {
      method: view.getUint16(at + 10, true),
      packedSize: view.getUint32(at + 20, true),
      size: view.getUint32(at + 24, true),
      offset: view.getUint32(at + 42, true),
    };
    const name = new TextDecoder().decode(archive.subarray(at + 46, nameEnd));
    entries.push({ name, read: () => readEntry(archive, view, header) });
    at = nameEnd + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
  }
  return entries;
}

const invalidArchive = () => new Error(translate('zip.invalid', '不是有效的 ZIP 文件'));

/** Finds the archive's end record. Only a comment can follow it. */
function findEndRecord(view: DataView): number {
  const last = view.byteLength - END_RECORD.size;
  // An archive of fewer than 22 bytes makes the start negative, so the loop never runs and the
  // archive is refused.
  for (let at = last; at >= Math.max(0, last - END_RECORD.maxComment); at--) {
    if (view.getUint32(at, true) === END_RECORD.signature) return at;
  }
  throw invalidArchive();
}

function readEntry(
  archive: Uint8Array,
  view: DataView,
  { method, packedSize, size, offset }: { method: number; packedSize: number; size: number; offset: number },
): Uint8Array {
  if (view.getUint32(offset, true) !== LOCAL_SIGNATURE) throw invalidArchive();
  // The lengths come from the local header, since its extra field may differ from the directory's.
  // At offset 0, a name of 5 bytes and no extra field put the data at 35.
  const start = offset + 30 + view.getUint16(offset + 26, true) + view.getUint16(offset + 28, true);
  const packed = archive.subarray(start, start + packedSize);
  if (method !== STORED && method !== DEFLATED)
    throw new Error(translate('zip.unsupported', '不支持的 ZIP 压缩方式: {method}', { method }));
  const bytes = method === STORED ? packed : inflateSync(packed, { out: new Uint8Array(size) });
  // A stored entry cut off by the end of the archive comes out too short here, because subarray
  // clamps its range.
  if (bytes.length !== size) throw invalidArchive();
  return bytes;
}
