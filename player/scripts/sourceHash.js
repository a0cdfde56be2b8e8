// Computes the hash of the files that the player page is built from. This file is plain JavaScript, since the packaging
// of works loads it without a build.
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';

const SOURCES = [
  'player/index.html',
  'player/vite.config.ts',
  'player/public',
  'player/scripts',
  'player/src',
  'shared/vts-player-core/src',
  'shared/vts-schema/src',
  'package-lock.json',
];

/**
 * @param {string} checkoutRoot
 * @returns {string}
 */
export function computePlayerSourceHash(checkoutRoot) {
  const hash = createHash('sha256');
  for (const name of SOURCES.flatMap((source) => listFiles(checkoutRoot, source))) {
    // Checkouts on Windows may have other line endings, which don't count.
    const content = readFileSync(join(checkoutRoot, name), 'latin1').replaceAll('\r\n', '\n');
    hash.update(`${name}\0${content.length}\0`).update(content, 'latin1');
  }
  return hash.digest('hex');
}

/**
 * @param {string} root
 * @param {string} name
 * @returns {string[]}
 */
function listFiles(root, name) {
  if (!statSync(join(root, name)).isDirectory()) return /\.test\.[jt]s$/.test(name) ? [] : [name];
  return readdirSync(join(root, name))
    .toSorted()
    .flatMap((child) => listFiles(root, `${name}/${child}`));
}
