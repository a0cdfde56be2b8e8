// Snapshots of a project's "extensions-dev" folder, in a private git repository beside any that the author keeps.
// A project may come from a stranger, so nothing in it decides what git runs.
import { cp, lstat, mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createQueues } from '../bridge/queue.ts';
import type { CodeCheckpoint, CodeRestore } from '../bridge/records.ts';
import { findOnSearchPath } from '../pipeline/installation.ts';
import { readEntries } from '../project/folderEntries.ts';
import { ownFolder } from '../project/ownPlaces.ts';
import { newOriginalsFolder, SYSTEM_DIR } from '../project/projectMeta.ts';
import { nullWhenAbsent } from '../project/storyFiles.ts';
import { errorCode } from '../project/strictWrite.ts';
import { UNFINISHED_WRITE } from '../project/wholeFiles.ts';
import type { WriteGuard } from '../project/writeGuard.ts';
import type { DesktopRuntime } from '../runtime/index.ts';

export const TRACKED = 'extensions-dev';
const REPOSITORY = `${SYSTEM_DIR}/code-track`;
export const UNTRACKED_FOLDERS = ['node_modules', 'dist'];
export const UNTRACKED_FILE = /\.(?:mp4|mov|mkv|webm|avi|mp3|wav|flac|jpe?g|png|gif|webp|psd|zip|ploq)$/i;
/** The author's own history, and a save that is under way: both are gone or different by the time they are read. */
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
/** Goes before the project's own attributes: files come back byte for byte. */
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

/** Of all extensions, or of those in these folders. What it overwrites or deletes is copied to a folder of the work first. */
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
    // Restoring removes files that are in the index but not in the checkpoint, so the index takes in all present sources.
    const present = new Set(await stageSources(projectRoot, git));
    const places = (folders ?? ['']).map((name) => `${TRACKED}/${name}`);
    const differing = await git(['diff-index', '--cached', '--name-only', '-z', commit, '--', ...places]);
    const paths = differing.split('\0').filter(Boolean);
    if (paths.length === 0) return { ok: true };
    await keepOriginals(
      projectRoot,
      paths.filter((path) => present.has(path)),
    );
    const options = ['--staged', '--worktree', '--no-overlay', '--pathspec-from-file=-', '--pathspec-file-nul'];
    await git(['restore', '--source', commit, ...options], paths.join('\0'));
    return { ok: true };
  } catch (error) {
    return { ok: false, error: String(error) };
  }
}

/** The author may have gone on writing in them by hand. */
async function keepOriginals(projectRoot: string, paths: string[]): Promise<void> {
  const originals = join(projectRoot, newOriginalsFolder());
  for (const path of paths) await cp(join(projectRoot, path), join(originals, path), { verbatimSymlinks: true });
}

// The repository

type Git = (args: string[], input?: string) => Promise<string>;

const gitDirOf = (projectRoot: string) => join(projectRoot, REPOSITORY);

function gitFor(projectRoot: string): Git | null {
  // On the search path alone: Windows would look in the project first.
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
    // Loaded here, where the start of the studio doesn't wait for it.
    const { execa } = await import('execa');
    return (await execa(program, [...place, ...args], options)).stdout.trim();
  };
}

/** Removes everything but the history from the repository, which may come from a stranger. True when there was no history. */
async function prepareRepository(projectRoot: string, git: Git): Promise<boolean> {
  const gitDir = gitDirOf(projectRoot);
  // A history with a link in it counts as none, one that the disk refuses for a moment doesn't.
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
 * Fills the empty index, by name: "add" would obey the author's ignore files, and leave out an extension that is a repository
 * of its own. Answers the paths.
 */
async function stageSources(projectRoot: string, git: Git): Promise<string[]> {
  const hasFolder = (await lstat(join(projectRoot, TRACKED)).catch(() => null)) !== null;
  const paths = hasFolder ? await listSources(projectRoot, TRACKED) : [];
  await git(['update-index', '--add', '-z', '--stdin'], paths.map((path) => `${path}\0`).join(''));
  return paths;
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
