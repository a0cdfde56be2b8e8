// Takes the place of the ZIP writer's own checksum, which is slow plain JavaScript.
import { crc32 } from 'node:zlib';

export const unsigned = (bytes: Uint8Array, previous = 0): number => crc32(bytes, previous);
