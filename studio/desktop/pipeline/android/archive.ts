// Writes an Android package entry by entry, streaming uncompressed files. Android maps these straight from the package,
// so they must be aligned, which general ZIP writers don't do.
import { type FileHandle, open, readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { crc32, deflateRaw } from 'node:zlib';
import { checkAbort } from '../packagingJobs.ts';

export interface ApkEntry {
  /** The bytes, or the path of the file that has them. */
  content: Uint8Array | string;
  deflate?: boolean;
}

/** Android can't read ZIP64, so a package must stay below 4 GB. */
export const MAX_APK_BYTES = 2 ** 32 - 2 ** 20;
const LOCAL_HEADER_SIZE = 30;
const UTF8_NAMES = 0x0800;
/** 1 January 1981 for all entries, so that the same work gives the same archive. */
const DOS_DATE = 0x0221;

export async function writeApk(path: string, entries: Map<string, ApkEntry>, signal: AbortSignal): Promise<void> {
  const apk = await open(path, 'w');
  const piece = Buffer.allocUnsafe(2 ** 20);
  try {
    const directory: Buffer[] = [];
    let position = 0;
    for (const [entryName, entry] of entries) {
      checkAbort(signal);
      const name = Buffer.from(entryName);
      const alignment = entry.deflate ? 1 : entryName.endsWith('.so') ? 4096 : 4;
      const dataStart = Math.ceil((position + LOCAL_HEADER_SIZE + name.length) / alignment) * alignment;
      const { crc, size, storedSize } = await writeData(apk, dataStart, entry, piece, signal);

      const facts = Buffer.concat([
        uint16(20, UTF8_NAMES, entry.deflate ? 8 : 0, 0, DOS_DATE),
        uint32(crc, storedSize, size),
        uint16(name.length),
      ]);
      const padding = Buffer.alloc(dataStart - position - LOCAL_HEADER_SIZE - name.length);
      await writeAt(apk, Buffer.concat([uint32(0x04034b50), facts, uint16(padding.length), name, padding]), position);
      directory.push(uint32(0x02014b50), uint16(20), facts, uint16(0, 0, 0, 0), uint32(0, position), name);
      position = dataStart + storedSize;
    }
    const listing = Buffer.concat(directory);
    const end = [
      uint32(0x06054b50),
      uint16(0, 0, entries.size, entries.size),
      uint32(listing.length, position),
      uint16(0),
    ];
    await writeAt(apk, Buffer.concat([listing, ...end]), position);
  } finally {
    await apk.close();
  }
}

async function writeData(apk: FileHandle, start: number, entry: ApkEntry, piece: Buffer, signal: AbortSignal) {
  const { content, deflate } = entry;
  if (typeof content !== 'string' || deflate) {
    const bytes = typeof content === 'string' ? await readFile(content) : content;
    const stored = deflate ? await promisify(deflateRaw)(bytes) : bytes;
    await writeAt(apk, stored, start);
    return { crc: crc32(bytes), size: bytes.length, storedSize: stored.length };
  }
  const source = await open(content);
  try {
    for (let size = 0, crc = 0; ; checkAbort(signal)) {
      const { bytesRead } = await source.read(piece);
      if (bytesRead === 0) return { crc, size, storedSize: size };
      const bytes = piece.subarray(0, bytesRead);
      const written = writeAt(apk, bytes, start + size);
      crc = crc32(bytes, crc);
      size += bytesRead;
      await written;
    }
  } finally {
    await source.close();
  }
}

/** Writes all of `bytes`. On a nearly full disk a write may take only a part; the next one then reports the error. */
export async function writeAt(file: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  for (let done = 0; done < bytes.length;) {
    done += (await file.write(bytes, done, bytes.length - done, position + done)).bytesWritten;
  }
}

function littleEndian(width: number, values: number[]): Buffer {
  const bytes = Buffer.alloc(width * values.length);
  values.forEach((value, index) => bytes.writeUIntLE(value, width * index, width));
  return bytes;
}
const uint16 = (...values: number[]): Buffer => littleEndian(2, values);
export const uint32 = (...values: number[]): Buffer => littleEndian(4, values);
