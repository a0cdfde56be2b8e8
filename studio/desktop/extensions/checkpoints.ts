// Snapshots of a project's "extensions-dev" folder, in a private git repository apart from the author's own.
// A project may come from a stranger, so git uses none of the settings and hooks in it.
import { cp, lstat, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { MANIFEST_FILE } from '../bridge/extensions.ts';
import { createQueues } from '../bridge/queue.ts';
import type { CodeCheckpoint, CodeRestore } from '../bridge/records.ts';
import { findOnSearchPath } from '../pipeline/installation.ts';
import { readEntries } from '../project/folderEntries.ts';
import { ownFolder } from '../project/ownPlaces.ts';
import { newOriginalsFolder, SYSTEM_DIR } from '../project/projectMeta.ts';
import { nullWhenMissing } from '../project/projectFs.ts';
import { nullWhenAbsent } from '../project/storyFiles.ts';
import { errorCode, makeFolder, renameWithRetries } from '../project/strictWrite.ts';
import { UNFINISHED_WRITE } from '../project/wholeFiles.ts';
import type { WriteGuard } from '../project/writeGuard.ts';
import type { DesktopRuntime } from '../runtime/index.ts';

export const TRACKED = 'extensions-dev';
const REPOSITORY = `${SYSTEM_DIR}/code-track`;
export const UNTRACKED_FOLDERS = ['node_modules', 'dist'];
export const UNTRACKED_FILE = /\.(?:mp4|mov|mkv|webm|avi|mp3|wav|flac|jpe?g|png|gif|webp|psd|zip|ploq)$/i;
/** Names that don't count as sources: the author's own git repository, and unfinished writes, which soon disappear. */
export const isNoSource = (name: string): boolean => name === '.git' || UNFINISHED_WRITE.test(name);
const GIT_TIMEOUT_MS = 30_000;

const CONFIG = `[core]
repositoryformatversion = 0
bare = false
logAllRefUpdates = false
[user]
name = Vantoro Studio
email = studio@vantoro.invalid
[commit]
gpgsign = false
[gc]
auto = 0
[maintenance]
auto = false
`;
/** Git attributes that override the project's own, so that files are restored byte for byte. */
const ATTRIBUTES = '* -text -filter -ident -working-tree-encoding\n';

export function registerCodeTrackHandlers({ channels }: DesktopRuntime, guard: WriteGuard): void {
  const inTurn = createQueues();
  const guarded = <Result>(root: string, work: () => Promise<Result>) =>
    inTurn(root, async () => {
      const written = [join(root, newOriginalsFolder()), join(root, TRACKED)];
      if (root) await guard.assertWritableProjectPaths(written, '代码检查点');
      return work();
    });
  channels.handle('project:create-code-checkpoint', (_, root, taskId) =>
    guarded(root, () => createCodeCheckpoint(root, taskId)),
  );
  channels.handle('project:restore-code-checkpoint', (_, root, commit, folders) =>
    guarded(root, () => restoreCodeCheckpoint(root, commit, folders)),
  );
}

export async function createCodeCheckpoint(projectRoot: string, taskId: string): Promise<CodeCheckpoint> {
  if (!projectRoot || !taskId) return { commit: null, initialized: false, error: 'missing_args' };
  const git = gitFor(projectRoot);
  if (!git) return { commit: null, initialized: false, error: 'git_not_found' };
  const initialized = await prepareRepository(projectRoot, git);
  try {
    await stageSources(projectRoot, git);
    await git(['commit', '--allow-empty', '-m', `checkpoint ${taskId.replace(/[^\w-]/g, '_').slice(0, 80)}`]);
    return { commit: await git(['rev-parse', 'HEAD']), initialized };
  } catch (error) {
    return { commit: null, initialized, error: String(error) };
  }
}

/**
 * Restores the sources of all extensions, or of those in `folders`. Files that it overwrites or deletes are first
 * copied to the work's originals.
 */
export async function restoreCodeCheckpoint(
  projectRoot: string,
  commit: string,
  folders?: string[],
): Promise<CodeRestore> {
  if (!projectRoot || !/^[\da-f]{7,40}$/i.test(commit)) return { ok: false, error: 'invalid_commit' };
  const git = gitFor(projectRoot);
  if (!git) return { ok: false, error: 'git_not_found' };
  try {
    await prepareRepository(projectRoot, git);
    // Restoring deletes newer files only if git's index has them, so all present sources are added to the index.
    await stageSources(projectRoot, git);
    const { tree, places } = folders
      ? await underPresentNames(projectRoot, commit, folders, git)
      : { tree: commit, places: [TRACKED] };
    const differing = await git(['diff-index', '--cached', '--name-status', '-z', tree, '--', ...places]);
    const changes = Array.from(differing.matchAll(/(\w)\0([^\0]+)/g));
    const pathsThat = (kinds: string) => changes.flatMap(([, kind, path]) => (kinds.includes(kind!) ? path! : []));
    await keepOriginals(projectRoot, pathsThat('AMT'));
    const restore = async (paths: string[]) => {
      const options = ['--staged', '--worktree', '--no-overlay', '--pathspec-from-file=-', '--pathspec-file-nul'];
      if (paths.length > 0) await git(['restore', '--source', tree, ...options], paths.join('\0'));
    };
    // Deletes first: on most disks, deleting "match.vue" later would also delete a restored "Match.vue".
    await restore(pathsThat('A'));
    await clearWay(projectRoot, pathsThat('DMT'));
    await restore(pathsThat('DMT'));
    return { ok: true };
  } catch (error) {
    return { ok: false, error: String(error) };
  }
}

/** Copies files that are about to be replaced or deleted, since the author may have edited them by hand. */
async function keepOriginals(projectRoot: string, paths: string[]): Promise<void> {
  const originals = join(projectRoot, newOriginalsFolder());
  for (const path of paths) await cp(join(projectRoot, path), join(originals, path), { verbatimSymlinks: true });
}

/**
 * Moves away folders that are in the place of files to restore, and files in the place of folders. Git would delete
 * such a folder with its pictures, which no checkpoint contains.
 */
async function clearWay(projectRoot: string, paths: string[]): Promise<void> {
  const originals = join(projectRoot, newOriginalsFolder());
  for (const path of paths) {
    const names = path.split('/');
    for (const depth of names.keys()) {
      const place = names.slice(0, depth + 1).join('/');
      const found = await lstat(join(projectRoot, place)).catch(nullWhenMissing);
      if (!found) break;
      const isFolderWanted = place !== path;
      if (found.isDirectory() === isFolderWanted) continue;
      await makeFolder(dirname(join(originals, place)));
      await renameWithRetries(join(projectRoot, place), join(originals, place));
    }
  }
}

/**
 * Gives the checkpoint's tree with the names that its folders have now. A folder that the author has renamed is found
 * by its extension's id.
 */
async function underPresentNames(projectRoot: string, commit: string, folders: string[], git: Git) {
  const present = (await readdir(join(projectRoot, TRACKED)).catch(nullWhenMissing)) ?? [];
  const listed = (await git(['ls-tree', '-z', commit, `${TRACKED}/`])).split('\0').filter(Boolean);
  const entries = listed.map((line) => line.split(`\t${TRACKED}/`) as [object: string, name: string]);
  const former = entries.map(([, name]) => name);
  const renamed = new Map<string, string>();
  for (const name of folders.filter((each) => former.includes(each) && !present.includes(each))) {
    const id = idIn(await git(['show', `${commit}:${TRACKED}/${name}/${MANIFEST_FILE}`]).catch(() => ''));
    for (const other of id ? present.filter((each) => !former.includes(each) && !folders.includes(each)) : []) {
      const manifest = await readFile(join(projectRoot, TRACKED, other, MANIFEST_FILE), 'utf8').catch(() => '');
      if (idIn(manifest) === id) renamed.set(name, other);
    }
  }
  const places = folders.map((name) => `${TRACKED}/${renamed.get(name) ?? name}`);
  if (renamed.size === 0) return { tree: commit, places };
  const makeTree = (lines: string[]) => git(['mktree', '-z'], lines.map((line) => `${line}\0`).join(''));
  const sources = await makeTree(entries.map(([object, name]) => `${object}\t${renamed.get(name) ?? name}`));
  return { tree: await makeTree([`040000 tree ${sources}\t${TRACKED}`]), places };
}

function idIn(manifest: string): unknown {
  try {
    return (JSON.parse(manifest) as { id?: unknown }).id;
  } catch {
    return undefined;
  }
}

// The repository

type Git = (args: string[], input?: string) => Promise<string>;

const gitDirOf = (projectRoot: string) => join(projectRoot, REPOSITORY);

function gitFor(projectRoot: string): Git | null {
  // Git is looked up on the PATH only: Windows itself would look in the project folder first.
  const program = findOnSearchPath(process.platform === 'win32' ? 'git.exe' : 'git');
  if (!program) return null;
  const gitDir = gitDirOf(projectRoot);
  // A folder that never exists, so that git finds neither hooks nor the user's own settings.
  const nowhere = join(gitDir, 'hooks');
  const inherited = Object.entries(process.env).filter(([name]) => !/^GIT_/i.test(name));
  const env = {
    ...Object.fromEntries(inherited),
    HOME: nowhere,
    XDG_CONFIG_HOME: nowhere,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_OPTIONAL_LOCKS: '0',
    GIT_LITERAL_PATHSPECS: '1',
  };
  const place = [`--git-dir=${gitDir}`, `--work-tree=${projectRoot}`];
  return async (args, input = '') => {
    const options = { cwd: projectRoot, env, extendEnv: false, input, timeout: GIT_TIMEOUT_MS };
    // Loaded on first use, so that the studio starts faster.
    const { execa } = await import('execa');
    return (await execa(program, [...place, ...args], options)).stdout.trim();
  };
}

/** Creates the repository and returns true, or removes all but the history from an existing one. */
async function prepareRepository(projectRoot: string, git: Git): Promise<boolean> {
  const gitDir = gitDirOf(projectRoot);
  // A repository with a link in it is treated as missing. On a read error this throws, so that the history is kept.
  const found = await ownFolder(projectRoot, REPOSITORY)
    .then((folder) => readdir(folder))
    .catch((error: unknown) => (errorCode(error) ? nullWhenAbsent(error) : null));
  const entries = found ?? [];
  const history = ['HEAD', 'objects', 'refs', 'packed-refs'];
  const isNew = !history.slice(0, 3).every((name) => entries.includes(name));

  const unwanted = isNew ? [''] : entries.filter((name) => !history.includes(name));
  for (const name of unwanted) await rm(join(gitDir, name), { recursive: true, force: true });
  await mkdir(join(gitDir, 'info'), { recursive: true });
  if (isNew) await git(['init', '--quiet', '--template=']);
  await writeFile(join(gitDir, 'config'), CONFIG);
  await writeFile(join(gitDir, 'info', 'attributes'), ATTRIBUTES);
  return isNew;
}

/**
 * Adds all sources to git's empty index, by name. "git add" would skip files that the author's ignore files list, and
 * extensions that are git repositories themselves.
 */
async function stageSources(projectRoot: string, git: Git): Promise<void> {
  const hasFolder = (await lstat(join(projectRoot, TRACKED)).catch(() => null)) !== null;
  const paths = hasFolder ? await listSources(projectRoot, TRACKED) : [];
  await git(['update-index', '--add', '-z', '--stdin'], paths.map((path) => `${path}\0`).join(''));
}

async function listSources(projectRoot: string, folder: string): Promise<string[]> {
  const paths: string[] = [];
  for (const entry of await readEntries(join(projectRoot, folder))) {
    if (isNoSource(entry.name) || UNTRACKED_FOLDERS.includes(entry.name)) continue;
    const path = `${folder}/${entry.name}`;
    if (entry.isDirectory()) paths.push(...(await listSources(projectRoot, path)));
    else if (!UNTRACKED_FILE.test(entry.name)) paths.push(path);
  }
  return paths;
}
