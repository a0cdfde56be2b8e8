/*
 * Sends bytes through both functions and back: 32,766 bytes fill one slice exactly, 40,000 need
 * two, and 0 gives empty text.
 */
import { expect, test } from 'vitest';
import { decodeBase64ToBytes, uint8ToBase64 } from './base64.ts';

test('media of any size cross as base64', () => {
  for (const length of [0, 1, 32_766, 40_000]) {
    const bytes = new Uint8Array(length).map((_, i) => i * 7);
    const text = uint8ToBase64(bytes);
    expect(text).toMatch(/^[A-Za-z0-9+/]*={0,2}$/);
    expect(decodeBase64ToBytes(text).join()).toBe(bytes.join());
  }
});
