import { expect, test } from 'vitest';
import { canonicalJson, sha256DigestHex, sha256Hex, strToUtf8Bytes, verifyChecksum } from './checksum.ts';

test('digests texts of every length around a block, in UTF-8', () => {
  expect(sha256Hex('abc')).toBe('ploq-ba7816bf8f01cfea');
  expect(sha256Hex('')).toBe('ploq-e3b0c44298fc1c14');
  expect(sha256DigestHex('abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq')).toBe(
    '248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1',
  );
  expect(sha256DigestHex('a'.repeat(1_000_000))).toBe(
    'cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0',
  );
  const encoder = new (
    globalThis as unknown as { TextEncoder: new () => { encode(text: string): Uint8Array } }
  ).TextEncoder();
  for (const text of ['é 影游 😀', '\ud83d', '\ude00\ud83d', '\ud83dx']) {
    expect(strToUtf8Bytes(text)).toEqual(encoder.encode(text));
  }
});

test('verifies only the exact short checksum of a text that is there, whatever its line ends', () => {
  const [unix, windows, mixed] = ['{\n"a": 1\n}\n', '{\r\n"a": 1\r\n}\r\n', '{\n"a": 1\r\n}\n'];
  for (const [found, stored] of [
    [unix, windows],
    [windows, unix],
    [mixed, unix],
  ] as const) {
    expect(verifyChecksum(found, sha256Hex(stored))).toBe(true);
  }
  const checksum = sha256Hex('{}');
  expect(verifyChecksum('{}', checksum)).toBe(true);
  expect(verifyChecksum('{ }', checksum)).toBe(false);
  expect(verifyChecksum('{}', checksum.toUpperCase())).toBe(false);
  expect(verifyChecksum('{}', checksum.slice('ploq-'.length))).toBe(false);
  expect(verifyChecksum('{}', `ploq-${sha256DigestHex('{}')}`)).toBe(false);
  expect(verifyChecksum('', sha256Hex(''))).toBe(false);
});

test('canonical text sorts members, skips absent ones and writes null for what JSON lacks', () => {
  const text = canonicalJson({ b: 1, a: [1, undefined, Number.NaN], c: undefined, B: { 影: '"\n' } });
  expect(text).toBe('{"B":{"影":"\\"\\n"},"a":[1,null,null],"b":1}');
});
