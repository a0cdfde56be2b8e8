// Functions for files, names and folder trees. Callers must check the paths that pages write to.
import { realpath as followLinks, type Stats } from 'node:fs';
import fs from 'node:fs/promises';
import { basename, dirname, extname, join, relative, resolve, sep } from 'node:path';
import { promisify } from 'node:util';
import { sanitizeItemName } from '../bridge/itemNames.ts';
import type { TreeNode } from '../bridge/records.ts';
import { readEntries } from './folderEntries.ts';
import { errorCode, makeFolder, moveFileAtomicStrict, writeFileFlushed } from './strictWrite.ts';
import { dropUnfinished, UNFINISHED_WRITE, unfinishedIn } from './wholeFiles.ts';
import { isRecord } from '../unknownValues.ts';

/** For settings: replaces a file without flushing it to the disk, so a power cut may lose the text. */
export const writeFileAtomic = (targetPath: string, content: string): Promise<void> =>
  replaceContent(targetPath, content, fs.writeFile);

/** For the author's data: replaces a file once the new content is flushed to the disk. */
export const writeTextFile = (targetPath: string, content: string | Uint8Array): Promise<void> =>
  replaceContent(targetPath, content, writeFileFlushed);

async function replaceContent(
  targetPath: string,
  content: string | Uint8Array,
  write: typeof writeFileFlushed,
): Promise<void> {
  await makeFolder(dirname(targetPath));
  // Adding to the file's name could make it too long.
  const temporary = unfinishedIn(dirname(targetPath));
  try {
    await write(temporary, content);
  } catch (error) {
    // On a full disk the old file is the only good one: it isn't touched.
    await dropUnfinished(temporary).catch(() => undefined);
    throw error;
  }
  try {
    await moveFileAtomicStrict(temporary, targetPath);
  } catch (error) {
    console.warn('[projectFs] atomic rename failed, fallback to direct write:', error);
    await fs.writeFile(targetPath, content);
    await dropUnfinished(temporary).catch(() => undefined);
  }
}

export const readTextFile = async (path: string): Promise<string> => String(await readFileBytes(path));

/** Reads a file. Texts for a page are passed on as these bytes, without decoding them here. */
export async function readFileBytes(path: string): Promise<Buffer> {
  const state = await fs.stat(path);
  // Reading a pipe or a device may never end.
  if (!state.isFile() && !state.isDirectory()) throw new Error(`不是普通文件，无法读取: ${path}`);
  return fs.readFile(path);
}

export const readFileBytesIfExists = (path: string): Promise<Buffer | null> =>
  readFileBytes(path).catch(nullWhenMissing);

export const readBinaryFileIfExists = async (path: string): Promise<string | null> =>
  (await readFileBytesIfExists(path))?.toString('base64') ?? null;

export function nullWhenMissing(error: unknown): null {
  if (errorCode(error) === 'ENOENT') return null;
  throw error;
}

export const pathExists = (path: string): Promise<boolean> =>
  fs.access(path).then(
    () => true,
    () => false,
  );

/** Whether both are states of one file that hasn't changed in between. */
export const sameFile = (a: Stats, b: Stats): boolean =>
  (['dev', 'ino', 'size', 'mtimeMs', 'ctimeMs'] as const).every((field) => a[field] === b[field]);

/** Null for a missing or damaged file. Other errors are thrown, so that no unread file is overwritten. */
export async function readJsonRecord(path: string): Promise<Record<string, unknown> | null> {
  try {
    const value: unknown = JSON.parse(await readTextFile(path));
    return isRecord(value) ? value : null;
  } catch (error) {
    if (error instanceof SyntaxError || errorCode(error) === 'ENOTDIR') return null;
    return nullWhenMissing(error);
  }
}

export const writeJson = (path: string, value: unknown): Promise<void> =>
  writeFileAtomic(path, JSON.stringify(value, null, 2));

// Names

export const sanitizeFolderName = (name: string): string => sanitizeItemName(name) || '未命名作品';

/** Numbers files that come into a folder and find their name taken: "a-2.png". */
const hyphenNumber = (n: number): string => `-${n}`;
/** Numbers copies and exports: "a (2).png". */
export const copyNumber = (n: number): string => ` (${n})`;

/** The path for a new file or folder. If the name is taken, it gets a number. */
export async function findFreePath(
  folder: string,
  name: string,
  isFolder: boolean,
  numbered: (n: number) => string = hyphenNumber,
  isTaken: (path: string) => boolean = () => false,
): Promise<string> {
  const ending = isFolder ? '' : extname(name);
  const stem = name.slice(0, name.length - ending.length);
  for (let n = 1; ; n++) {
    const path = join(folder, n === 1 ? name : stem + numbered(n) + ending);
    if (!isTaken(path) && !(await fs.lstat(path).catch(nullWhenMissing))) return path;
  }
}

export async function createSubfolder(parentDir: string, name: string): Promise<string> {
  await makeFolder(parentDir);
  const path = await findFreePath(parentDir, sanitizeFolderName(name), true);
  await fs.mkdir(path);
  return path;
}

/** Whole names are compared: "drafts-old" does not lie in "drafts". */
export function isPathInsideRoot(root: string, candidate: string): boolean {
  const [outer, inner] = [resolve(root), resolve(candidate)];
  return inner === outer || inner.startsWith(outer.endsWith(sep) ? outer : outer + sep);
}

// The tree of a folder

const inChineseOrder = new Intl.Collator('zh-CN', { numeric: true });

/** Installed packages are thousands of files, none of them the author's. */
const INSTALLED = ['node_modules'];

/** The tree of a folder, without hidden entries, packages, and the top entries in `leftOut`. Empty if it is missing. */
export async function readDirTree(rootPath: string, leftOut: string[] = []): Promise<TreeNode> {
  const root = await readNode(rootPath, '', [], { leftOut: [...leftOut, ...INSTALLED] });
  return root ?? { name: basename(rootPath), path: rootPath, relativePath: '', isDir: true, children: [] };
}

export const readDirTreeIfExists = (rootPath: string, within?: string): Promise<TreeNode | null> =>
  readNode(rootPath, '', [], { within });

/**
 * The path with all links followed, spelled as on the disk. Windows can't resolve paths on some drives, such as RAM
 * disks, so there Node follows the links one by one.
 */
export const realPath = (path: string): Promise<string> =>
  fs.realpath(path).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') throw error;
    return promisify(followLinks)(path);
  });

/** The real place of a path, also of one that is yet to be made. */
export async function resolveLinks(path: string): Promise<string> {
  try {
    return await realPath(path);
  } catch {
    return dirname(path) === path ? path : join(await resolveLinks(dirname(path)), basename(path));
  }
}

/**
 * Whether the path stays in the project when links are followed, and isn't hidden there. With `folder`, it must lie in
 * that folder, which may itself be hidden.
 */
export async function staysInProject(projectRoot: string, path: string, folder = ''): Promise<boolean> {
  // This check comes first: looking up a path on another Windows machine would already sign the user in there.
  if (!isPathInsideRoot(join(projectRoot, folder), path)) return false;
  const [root, real] = await Promise.all([resolveLinks(projectRoot), resolveLinks(path)]);
  const place = join(root, folder);
  return isPathInsideRoot(place, real) && !real.slice(place.length).includes(`${sep}.`);
}

/** Names the link that leads a path out of its project. Undefined if none does. */
export async function explainLink(project: string, path: string): Promise<string | undefined> {
  const root = await resolveLinks(project);
  const leaves = async (at: string) => isPathInsideRoot(project, at) && !isPathInsideRoot(root, await resolveLinks(at));
  let link: string | undefined;
  for (let at = path; await leaves(at); at = dirname(at)) link = relative(project, at);
  return link && `「${link}」是链接，其中的文件越出允许的作品目录。请把这些文件复制到作品中，代替链接`;
}

/** `above` holds the real paths of the folders around this one: a link back to one of them would never end. */
async function readNode(
  path: string,
  relativePath: string,
  above: string[],
  { within, leftOut }: { within?: string; leftOut?: string[] },
): Promise<TreeNode | null> {
  const state = await fs.stat(path).catch(() => null);
  // Reading a pipe or a device may never end.
  if (!state?.isFile() && !state?.isDirectory()) return null;
  const name = basename(path);
  if (!state.isDirectory()) return { name, path, relativePath, isDir: false, size: state.size, mtimeMs: state.mtimeMs };

  const real = await realPath(path).catch(() => path);
  if (above.some((folder) => isPathInsideRoot(real, folder))) return null;
  const entries = await readEntries(path).catch(() => []);
  const children = await Promise.all(
    entries.map(async (entry) => {
      const child = join(path, entry.name);
      if (entry.name.startsWith('.') || UNFINISHED_WRITE.test(entry.name) || leftOut?.includes(entry.name)) return null;
      if (within && entry.isSymbolicLink() && !(await staysInProject(within, child))) return null;
      return readNode(child, relativePath ? `${relativePath}/${entry.name}` : entry.name, [...above, real], {
        within,
        ...(leftOut && { leftOut: INSTALLED }),
      });
    }),
  );
  const present = children.filter((child) => child !== null);
  present.sort((a, b) => Number(b.isDir) - Number(a.isDir) || inChineseOrder.compare(a.name, b.name));
  return { name, path, relativePath, isDir: true, children: present, createdMs: state.birthtimeMs };
}
