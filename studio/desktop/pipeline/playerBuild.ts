// Finds the built player that exports carry. A studio that runs from its sources rebuilds an outdated one.
import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { createQueue } from '../bridge/queue.ts';
import { readJsonRecord } from '../project/projectFs.ts';
import { findRepoRoot, type Installation, runProgram } from './installation.ts';
import { logLine, type Notify } from './packagingJobs.ts';
import { messageOf } from '../unknownValues.ts';

const PLAYER_MANIFEST_NAME = 'player-build-manifest.json';
const BUILD_FOLDER = 'dist/player';
const SOURCE_FOLDERS = ['player/src', 'shared/vts-player-core/src', 'shared/vts-schema/src'];
const REBUILD = 'npm run build:player';

const rebuilds = createQueue();

/**
 * Returns the folder of the player that goes into exports. When the studio runs from its sources, an outdated player is
 * rebuilt first.
 */
export async function preparePlayer(app: Installation, notify: Notify = () => {}): Promise<string> {
  const playerDir = resolvePlayerSourceDir(app);
  const repoRoot = findRepoRoot(app);
  if (!repoRoot || resolve(playerDir) !== join(repoRoot, BUILD_FOLDER)) return playerDir;
  // A folder that the environment names is never rebuilt.
  if (process.env.VTS_PLAYER_DIST_DIR) await assertPlayerArtifactFresh(repoRoot, playerDir);
  else await rebuilds(() => ensurePlayerBuildFresh({ repoRoot, playerDir, notify }));
  return playerDir;
}

export function resolvePlayerSourceDir(app: Installation): string {
  const repoRoot = findRepoRoot(app);
  const folders = [
    process.env.VTS_PLAYER_DIST_DIR,
    join(app.resourcesFolder, 'player'),
    repoRoot && join(repoRoot, BUILD_FOLDER),
  ].flatMap((folder) => folder || []);
  const found = folders.find((folder) => existsSync(join(folder, 'index.html')));
  if (found) return found;
  throw new Error(
    '未找到播放器产物（index.html）。桌面作品需要播放器随 Studio 一同安装，\n' +
      `或设置 VTS_PLAYER_DIST_DIR 指向 ${BUILD_FOLDER}。已尝试：${folders.join(', ')}`,
  );
}

async function assertPlayerArtifactFresh(repoRoot: string, playerDir: string): Promise<void> {
  const builtAt = Date.parse(String((await readJsonRecord(join(playerDir, PLAYER_MANIFEST_NAME)))?.builtAt));
  const changes = await Promise.all(SOURCE_FOLDERS.map((folder) => newestMtime(join(repoRoot, folder))));
  if (builtAt > 0 && Math.max(...changes) > builtAt) {
    throw new Error(
      `播放器产物已过期：源码比产物新。请先执行\n  ${REBUILD}\n` +
        '再重新打包（否则会把旧播放器打进桌面包，开始页可能无法点击或启动闪加载页）。',
    );
  }
}

async function newestMtime(folder: string): Promise<number> {
  const names = await readdir(folder, { recursive: true }).catch(() => []);
  const states = await Promise.all(names.map((name) => stat(join(folder, name)).catch(() => null)));
  return Math.max(0, ...states.map((state) => (state?.isFile() ? state.mtimeMs : 0)));
}

interface Freshness {
  repoRoot: string;
  playerDir: string;
  notify: Notify;
  rebuild?: (repoRoot: string) => Promise<unknown>;
}

export async function ensurePlayerBuildFresh({ repoRoot, playerDir, notify, rebuild = runRebuild }: Freshness) {
  const script = pathToFileURL(join(repoRoot, 'player/scripts/sourceHash.js')).href;
  const { computePlayerSourceHash } = (await import(/* @vite-ignore */ script)) as {
    computePlayerSourceHash: (root: string) => string;
  };
  const compare = async () => {
    const recorded = (await readJsonRecord(join(playerDir, PLAYER_MANIFEST_NAME)))?.sourceHash;
    const current = computePlayerSourceHash(repoRoot);
    const built = typeof recorded === 'string' ? recorded.slice(0, 12) : undefined;
    return { isFresh: recorded === current, built, sources: `${current.slice(0, 12)}…` };
  };
  const stage = 'player_build';

  const before = await compare();
  if (before.isFresh) {
    const line = logLine('info', `播放器产物与源码指纹一致（${before.sources}），直接注入`);
    return notify({ stage, percent: 3, title: '播放器产物新鲜', ...line });
  }
  const reason = before.built ? '源码已变化，产物过期' : '产物缺少指纹清单';
  const warning = logLine('warn', `播放器产物过期（${reason}），自动重建：${REBUILD}`);
  notify({ stage, percent: 4, title: '正在重建播放器产物...', detail: reason, ...warning });
  await rebuild(repoRoot).catch((cause: unknown) => {
    const advice = `请手动执行 ${REBUILD} 后重试。详情：${messageOf(cause).slice(-800)}`;
    throw new Error(`播放器产物过期且自动重建失败，已中止出包（绝不静默打入旧播放器）。${advice}`, { cause });
  });
  const { isFresh, built = '缺失', sources } = await compare();
  if (!isFresh) throw new Error(`播放器重建后指纹仍不匹配（manifest=${built}，源码=${sources}），已中止出包。`);
  notify({ stage, percent: 10, title: '播放器已重建', ...logLine('success', `播放器已按当前源码重建（${sources}）`) });
}

// npm is a command file on Windows, which only a shell can run.
const runRebuild = (cwd: string) => runProgram(REBUILD, [], { cwd, shell: true, windowsHide: true });
