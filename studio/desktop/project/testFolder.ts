// For tests: folders on the real disk, deleted at the end of the test.
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { onTestFinished } from 'vitest';

export type Files = Record<string, string | Uint8Array>;

export async function folderWith(files: Files = {}): Promise<string> {
  const root = await mkdtemp(join(await realpath(tmpdir()), 'studio-test-'));
  // Retries, since the studio may still write something in the background.
  onTestFinished(() => rm(root, { recursive: true, force: true, maxRetries: 5 }));
  await putFiles(root, files);
  return root;
}

export async function putFiles(root: string, files: Files): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), content);
  }
}

/** Every file below a folder with its text, but for hidden files and folders at its top. */
export async function filesIn(root: string): Promise<Record<string, string>> {
  const entries = (await readdir(root, { recursive: true, withFileTypes: true })).filter((entry) => entry.isFile());
  const paths = entries.map((entry) => relative(root, join(entry.parentPath, entry.name)));
  const visible = paths.filter((path) => !path.startsWith('.')).toSorted();
  return Object.fromEntries(
    await Promise.all(visible.map(async (path) => [path, await readFile(join(root, path), 'utf8')])),
  );
}
