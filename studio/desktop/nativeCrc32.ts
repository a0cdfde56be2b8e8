// Replaces the ZIP writer's own checksum in the build. That one is plain JavaScript, and ten times slower than the disk.
import { crc32 } from 'node:zlib';

export const unsigned = (bytes: Uint8Array, previous = 0): number => crc32(bytes, previous);
