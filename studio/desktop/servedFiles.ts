import { realpathSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';

/**
 * What pages may load from the disk by its path: open projects, the application's own folders and what the user chose in a
 * dialog or dropped. Everything else looks like a missing file, to the code of extensions too.
 */
export class ServedFiles {
  private readonly allowed = new Set<string>();
  private readonly closed: ReadonlySet<string>;
  private readonly settingsFolder: string;

  /** The user-data folder counts but for what lies directly in it, sign-in and service keys, the browser's profile and the MCP bridge's token. */
  constructor(userDataFolder: string) {
    this.settingsFolder = resolvedNow(userDataFolder);
    this.closed = new Set(['browser', 'runtime'].map((name) => join(this.settingsFolder, name)));
    this.allowed.add(this.settingsFolder);
  }

  /** A folder counts with everything in it. */
  allow(path: string): void {
    this.allowed.add(resolvedNow(path));
  }

  /** The file itself, links resolved, or null when pages may not see it. */
  async find(asked: string): Promise<string | null> {
    const file = await realpath(asked);
    if (this.allowed.has(file)) return file;
    if (dirname(file) === this.settingsFolder) return null;
    for (let path = dirname(file); !this.closed.has(path); path = dirname(path)) {
      if (this.allowed.has(path)) return file;
      if (path === dirname(path)) break;
    }
    return null;
  }
}

function resolvedNow(path: string): string {
  try {
    // As the asynchronous one does, this names the file as the disk has it, letter case included.
    return realpathSync.native(path);
  } catch {
    // It will be made later.
    return resolve(path);
  }
}
