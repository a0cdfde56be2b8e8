// Replaces the ZIP writer's own checksum in the build: that one is plain JavaScript, ten times slower than the disk.
import { crc32 } from 'node:zlib';

export const unsigned = (bytes: Uint8Array, previous = 0): number => crc32(bytes, previous);
