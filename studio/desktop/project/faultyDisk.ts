// For tests: a disk in memory that can die or fill up at any chosen change.
import fs from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { onTestFinished } from 'vitest';

interface Content {
  bytes: Buffer;
  isFlushed: boolean;
}
const FOLDER = 'folder';
const real = { ...fs };
type Fault = (change: 'write' | 'move' | 'delete', path: string) => void;

const refuse = (code: string, path: string): never => {
  throw Object.assign(new Error(`${code}: ${path}`), { code });
};

/**
 * Replaces Node's file functions until the test ends. `fault` is called before every change and may throw. A folder is
 * deleted file by file, and a write can stop half-way.
 */
export class FaultyDisk {
  fault: Fault = () => undefined;
  deletesBackwards = false;
  #entries = new Map<string, Content | typeof FOLDER>([['/', FOLDER]]);

  constructor(folder: string) {
    const functions = {
      stat: (path: string) => this.#state(path),
      lstat: (path: string) => this.#state(path),
      readdir: (path: string) => this.namesIn(path).map((name) => ({ name, ...this.#state(join(path, name)) })),
      readFile: (path: string) => this.#file(path).bytes,
      mkdir: (path: string) => this.#makeFolder(path),
      rename: (from: string, to: string) => this.#move(from, to),
      rm: (path: string) => this.#remove(path),
      unlink: (path: string) => (this.#file(path), this.#remove(path)),
      open: (path: string) => this.#create(path),
    };
    // Plain functions, not mocks: recording hundreds of thousands of calls would take most of the time.
    for (const [name, work] of Object.entries(functions)) {
      Object.assign(fs, { [name]: async (...args: [string, string]) => work(...args) });
    }
    onTestFinished(() => void Object.assign(fs, real));
    this.#makeFolder(folder);
  }

  /** The texts below a folder, without hidden folders and the remains of interrupted writes. */
  textsIn(folder: string): Record<string, string> {
    const files = [...this.#entries].flatMap(([path, entry]) =>
      path.startsWith(`${folder}/`) && entry !== FOLDER ? [[path.slice(folder.length + 1), String(entry.bytes)]] : [],
    );
    return Object.fromEntries(files.filter(([path]) => !/^\.|\.tmp-/.test(path!)));
  }

  namesIn(folder: string): string[] {
    const parent = resolve(folder);
    this.#entry(parent);
    const paths = [...this.#entries.keys()].filter((path) => path !== '/' && dirname(path) === parent);
    return paths.map((path) => basename(path)).toSorted();
  }

  /** Empties the files that were written but never flushed. */
  cutPower(): void {
    for (const entry of this.#entries.values()) {
      if (entry !== FOLDER && !entry.isFlushed) entry.bytes = Buffer.alloc(0);
    }
  }

  #entry(path: string) {
    return this.#entries.get(path) ?? refuse('ENOENT', path);
  }
  #file(path: string): Content {
    const entry = this.#entry(path);
    return entry === FOLDER ? refuse('EISDIR', path) : entry;
  }
  #state(path: string) {
    const isFolder = this.#entry(path) === FOLDER;
    return { isFile: () => !isFolder, isDirectory: () => isFolder, isSymbolicLink: () => false };
  }
  #makeFolder(path: string): void {
    if (this.#entries.has(path)) return;
    this.#makeFolder(dirname(path));
    this.fault('write', path);
    this.#entries.set(path, FOLDER);
  }
  #move(from: string, to: string): void {
    const entry = this.#entry(from);
    this.fault('move', to);
    if (entry === FOLDER && this.#entries.has(to)) refuse('ENOTEMPTY', to);
    // If both names belong to one file, POSIX has `rename` do nothing.
    if (entry !== FOLDER && this.#entries.get(to) === entry) return;
    for (const [path, moved] of this.#entries) {
      if (path !== from && !path.startsWith(`${from}/`)) continue;
      this.#entries.delete(path);
      this.#entries.set(to + path.slice(from.length), moved);
    }
  }
  #remove(path: string): void {
    const entry = this.#entries.get(path);
    if (!entry) return;
    if (entry === FOLDER) {
      const names = this.namesIn(path);
      for (const name of this.deletesBackwards ? names.toReversed() : names) this.#remove(join(path, name));
    }
    this.fault('delete', path);
    this.#entries.delete(path);
  }
  #create(path: string) {
    this.#entry(dirname(path));
    this.fault('write', path);
    const file: Content = { bytes: Buffer.alloc(0), isFlushed: false };
    this.#entries.set(path, file);
    return {
      writeFile: async (content: string | Uint8Array) => {
        const bytes = Buffer.from(content as string);
        file.bytes = bytes.subarray(0, bytes.length / 2);
        this.fault('write', path);
        file.bytes = bytes;
      },
      sync: async () => {
        file.isFlushed = true;
      },
      close: async () => undefined,
    };
  }
}
