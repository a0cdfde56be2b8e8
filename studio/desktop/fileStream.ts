import { open } from 'node:fs/promises';
import { Readable } from 'node:stream';

const PIECE_BYTES = 2 ** 18;

/**
 * Streams a part of a file, and opens the file anew for each piece. Else a paused film could keep it open for ever, and
 * Windows couldn't rename the folders around it.
 */
export const streamFile = (path: string, start: number, end: number): Readable =>
  Readable.from(piecesOf(path, start, end), { highWaterMark: 1 });

async function* piecesOf(path: string, start: number, end: number): AsyncGenerator<Buffer> {
  for (let position = start; position <= end;) {
    const piece = Buffer.allocUnsafe(Math.min(PIECE_BYTES, end + 1 - position));
    const file = await open(path);
    const { bytesRead } = await file.read(piece, 0, piece.length, position).finally(() => file.close());
    if (bytesRead === 0) throw new Error(`The file has become shorter: ${path}`);
    position += bytesRead;
    yield piece.subarray(0, bytesRead);
  }
}
