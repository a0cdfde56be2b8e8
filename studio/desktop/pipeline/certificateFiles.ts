// The keys in ".HV/certs". None is ever overwritten: an Android app can be updated only with the key that signed it.
import { mkdir, open } from 'node:fs/promises';
import { join } from 'node:path';
import { ownFolder } from '../project/ownPlaces.ts';
import { findFreePath, pathExists } from '../project/projectFs.ts';
import { SYSTEM_DIR } from '../project/projectMeta.ts';
import { renameWithRetries } from '../project/strictWrite.ts';

export const CERTIFICATE_FOLDER = `${SYSTEM_DIR}/certs`;

/**
 * Writes certificate files. Older files of the same names move into a folder named after the date, but only once the
 * new ones are on the disk, so that a full disk never leaves the app without its key.
 */
export async function writeCertificateFiles(projectRoot: string, files: Record<string, string | Buffer>) {
  const folder = await ownFolder(projectRoot, CERTIFICATE_FOLDER);
  await mkdir(folder, { recursive: true });
  const names = Object.keys(files);
  const unfinished = (name: string) => join(folder, `${name}.tmp`);
  for (const name of names) {
    const file = await open(unfinished(name), 'w', 0o600);
    try {
      await file.writeFile(files[name]!);
      await file.sync();
    } finally {
      await file.close();
    }
  }
  const aside = await findFreePath(folder, `replaced-${new Date().toISOString().slice(0, 10)}`, true);
  for (const name of names) {
    if (!(await pathExists(join(folder, name)))) continue;
    await mkdir(aside, { recursive: true });
    await renameWithRetries(join(folder, name), join(aside, name));
  }
  for (const name of names) await renameWithRetries(unfinished(name), join(folder, name));
}
