import { stat, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { refuseOwnLinks } from '../project/ownPlaces.ts';
import { readJsonRecord } from '../project/projectFs.ts';
import type { BuildCancelToken } from './buildCancellation.ts';
import { computeFileSha256, getNonEmptyMediaFileSize } from './mediaFiles.ts';

const FILE_NAME = 'source-digests.json';
const WRITE_DELAY_MS = 1000;

/** "size:time" of a file, and the digest that it had then. */
type Known = [state: string, sha256: string];

/** Caches the digests of a project's media by path, size and time, so that large films aren't read each time. */
export class SourceDigests {
  readonly #file: string;
  #known?: Promise<Record<string, Known>>;
  #isWriteDue = false;

  constructor(
    private readonly projectRoot: string,
    cacheFolder: string,
  ) {
    this.#file = join(cacheFolder, FILE_NAME);
  }

  async digest(path: string, cancelToken?: BuildCancelToken): Promise<string> {
    await getNonEmptyMediaFileSize(path);
    // Digests that can't be read are computed anew.
    this.#known ??= refuseOwnLinks(this.#file)
      .then(readJsonRecord)
      .catch(() => null)
      .then((known) => (known ?? {}) as Record<string, Known>);
    const known = await this.#known;
    const name = relative(this.projectRoot, path);
    const state = await stateOf(path);
    if (Array.isArray(known[name]) && known[name][0] === state) return known[name][1];

    const sha256 = await computeFileSha256(path, cancelToken);
    // A file that is still being written will soon have another digest, so this one isn't kept.
    if ((await stateOf(path)) === state) {
      known[name] = [state, sha256];
      this.#writeSoon(known);
    }
    return sha256;
  }

  /** Saves the digests. A missing cache folder isn't created: the project may just have been deleted. */
  #writeSoon(known: Record<string, Known>): void {
    if (this.#isWriteDue) return;
    this.#isWriteDue = true;
    const write = () => {
      this.#isWriteDue = false;
      const text = JSON.stringify(known);
      void refuseOwnLinks(this.#file)
        .then((file) => writeFile(file, text))
        .catch(() => undefined);
    };
    setTimeout(write, WRITE_DELAY_MS).unref();
  }
}

export async function stateOf(path: string): Promise<string> {
  const { size, mtimeMs } = await stat(path);
  return `${size}:${mtimeMs}`;
}
