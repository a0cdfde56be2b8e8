// Answers requests for the studio's own addresses: its pages, the player and files of the disk.
import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { extname, join, resolve, sep } from 'node:path';
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { STAND_IN_STORAGE, standInStorageOf } from './backend/objectStorage.ts';
import { streamFile } from './fileStream.ts';
import type { DesktopRuntime, SchemeAnswer, SchemeRequest } from './runtime/index.ts';
import type { ServedFiles } from './servedFiles.ts';
import type { StudioWindows } from './windows.ts';

const IMAGES = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
};
const LOCAL_ASSET_MIME_MAP: Readonly<Record<string, string>> = {
  ...IMAGES,
  '.bmp': 'image/bmp',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
  '.mkv': 'video/x-matroska',
  '.m3u8': 'application/vnd.apple.mpegurl',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.aac': 'audio/aac',
  '.m4a': 'audio/mp4',
  '.flac': 'audio/flac',
  '.docx': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  '.doc': 'application/msword',
  '.pdf': 'application/pdf',
  '.txt': 'text/plain',
  '.json': 'application/json',
  '.md': 'text/markdown',
  '.csv': 'text/csv',
};
export const PLAYER_ASSET_MIME_MAP: Readonly<Record<string, string>> = {
  ...IMAGES,
  '.html': 'text/html; charset=utf-8',
  '.htm': 'text/html; charset=utf-8',
  '.js': 'application/javascript; charset=utf-8',
  '.mjs': 'application/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.wasm': 'application/wasm',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
};

const FROZEN_COCOS_PAGE = `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>Cocos 引擎已冻结</title>
<body style="margin:0;height:100vh;display:grid;place-content:center;text-align:center;background:#121214;color:#a1a1ab;font:14px/1.9 sans-serif">
<strong style="color:#f5f5f7;font-size:18px">Cocos 引擎已冻结</strong>
<span>TikTok 小游戏视频能力未开放，暂停 Cocos 播放器打包与加载。</span>
<span>恢复开发时设 VTS_ENABLE_COCOS_PLAYER=1 即可重新启用。</span>`;

/**
 * The page's content security policy. Besides the page's own scripts, it lets compiled extensions run. The origin is
 * written out, since the browser takes "self" for the address of the runtime's server.
 */
const pagePolicy = (pageOrigin: string, pageHtml: string) =>
  [
    `default-src ${pageOrigin} data: blob:`,
    `script-src ${pageOrigin} ${inlineScriptHashes(pageHtml)} 'unsafe-eval' 'wasm-unsafe-eval' blob:`,
    `style-src ${pageOrigin} 'unsafe-inline' blob: http: https:`,
    'img-src * data: blob: vantoro-local: vantoro-player:',
    'media-src * data: blob: vantoro-local: vantoro-player:',
    'font-src * data: blob: vantoro-local: vantoro-player:',
    `connect-src ${pageOrigin} data: blob: ws: http: https: vantoro-local: vantoro-player:`,
    `frame-src ${pageOrigin} data: blob: vantoro-local: vantoro-player: http://*.vantoro-local.localhost http://*.vantoro-player.localhost`,
    `object-src ${pageOrigin} blob: vantoro-local: http://*.vantoro-local.localhost`,
  ].join('; ');

/** Hashes of the page's own inline scripts. Others can't run: the page shows texts of borrowed works and of models. */
function inlineScriptHashes(html: string): string {
  const scripts = [...html.matchAll(/<script>(.*?)<\/script>/gs)].map(([, script]) => script!.replaceAll('\r\n', '\n'));
  return scripts.map((script) => `'sha256-${createHash('sha256').update(script).digest('base64')}'`).join(' ');
}

/** Answers the CORS preflight that browsers send before some range requests. */
const RANGES_ALLOWED: SchemeAnswer = {
  status: 204,
  headers: { 'Access-Control-Allow-Origin': '*', 'Access-Control-Allow-Headers': 'Range' },
};

/** Pages of every origin may see that a file is missing; without the header their request would fail as a whole. */
const MISSING: SchemeAnswer = { status: 404, headers: { 'Access-Control-Allow-Origin': '*' } };

/** The folder of the built player: among the resources if it was shipped, else beside the main script's folder. */
function getPlayerDistPath({ isPackaged, resourcesFolder }: DesktopRuntime['app']): string {
  const shipped = join(resourcesFolder, 'player');
  return isPackaged || existsSync(shipped) ? shipped : builtFolder('player');
}

const builtFolder = (name: string) => fileURLToPath(new URL(`../${name}`, import.meta.url));

/** Serves the studio's pages. With a development server they come from there, under the same origin. */
export function registerStudioPages({ app, schemes }: DesktopRuntime): void {
  const root = builtFolder('studio');
  const server = app.isPackaged ? undefined : process.env.VANTORO_PAGE_SERVER;
  if (!app.isPackaged) schemes.lead(STAND_IN_STORAGE, standInStorageOf());
  let policy: string | undefined;
  schemes.handle('page', async (request) => {
    if (server) return forward(request, server);
    policy ??= pagePolicy(schemes.pageOrigin, readFileSync(join(root, 'index.html'), 'utf8'));
    const answer = await serveFromFolder(root, request);
    return { ...answer, headers: { ...answer.headers, 'Content-Security-Policy': policy } };
  });
}

async function forward({ address }: SchemeRequest, server: string): Promise<SchemeAnswer> {
  const { pathname, search } = new URL(address);
  const answer = await fetchPatiently(new URL(pathname + search, server));
  const type = answer.headers.get('content-type') ?? 'application/octet-stream';
  const body = answer.body && Readable.fromWeb(answer.body as ReadableStream);
  return { status: answer.status, headers: { 'Content-Type': type }, ...(body && { body }) };
}

/** Retries for ten seconds, since `npm run dev` opens the studio without waiting for the development server. */
async function fetchPatiently(address: URL, attempts = 40): Promise<Response> {
  try {
    return await fetch(address);
  } catch (error) {
    if (attempts === 0) throw error;
    await sleep(250);
    return fetchPatiently(address, attempts - 1);
  }
}

export function registerLocalAssetProtocol(
  { schemes }: DesktopRuntime,
  served: ServedFiles,
  windows: Pick<StudioWindows, 'allWindows'>,
): void {
  schemes.handle('vantoro-local', async ({ address, method, headers, ...from }) => {
    if (method === 'OPTIONS') return RANGES_ALLOWED;
    try {
      const path = decodeURIComponent(new URL(address).pathname).replace(/^\/(?=[a-z]:\/)/i, '');
      const file = await served.find(path, from);
      if (file) return await answerFile(file, LOCAL_ASSET_MIME_MAP, headers.range);
      console.warn('[main] vantoro-local 协议拒绝读取作品以外的文件:', path);
      const reason = await served.explainMissing(path, from.windowId);
      const window = [...windows.allWindows].find(({ id }) => id === from.windowId);
      if (reason) window?.send('app:failure', reason);
    } catch (error) {
      console.warn('[main] vantoro-local 协议读取本地文件失败:', error);
    }
    return MISSING;
  });
}

export function registerPlayerProtocol({ app, schemes }: DesktopRuntime): void {
  const root = getPlayerDistPath(app);
  schemes.handle('vantoro-player', async (request) => {
    if (new URL(request.address).host === 'cocos-player') {
      return { status: 200, headers: { 'Content-Type': 'text/html; charset=utf-8' }, body: FROZEN_COCOS_PAGE };
    }
    try {
      return await serveFromFolder(root, request);
    } catch (error) {
      console.warn('[main] vantoro-player 协议读取静态文件失败:', error);
      return MISSING;
    }
  });
}

/** Serves the files of a built page. A missing path without an extension is one of the page's own routes. */
export async function serveFromFolder(
  root: string,
  { address, headers }: Pick<SchemeRequest, 'address' | 'headers'>,
): Promise<SchemeAnswer> {
  const path = decodeURIComponent(new URL(address).pathname).replace(/^[/\\]+/, '');
  const asked = resolve(root, path || 'index.html');
  if (asked !== root && !asked.startsWith(root + sep)) return { status: 403, body: 'Forbidden' };
  const found = await kindOf(asked);
  const isRoute = found === 'nothing' && extname(path) === '';
  const file = isRoute ? join(root, 'index.html') : found === 'folder' ? join(asked, 'index.html') : asked;
  if ((await kindOf(file)) !== 'file') return { status: 404, body: 'Not found' };
  return answerFile(file, PLAYER_ASSET_MIME_MAP, headers.range);
}

async function kindOf(path: string): Promise<'file' | 'folder' | 'nothing'> {
  try {
    const info = await stat(path);
    return info.isFile() ? 'file' : info.isDirectory() ? 'folder' : 'nothing';
  } catch {
    return 'nothing';
  }
}

/** Streams a file or the asked part of it. Whatever is no regular file counts as missing. */
async function answerFile(
  file: string,
  types: Readonly<Record<string, string>>,
  rangeHeader: string | undefined,
): Promise<SchemeAnswer> {
  const info = await stat(file);
  if (!info.isFile()) return MISSING;
  const { size } = info;
  const headers = {
    'Content-Type': types[extname(file).toLowerCase()] ?? 'application/octet-stream',
    'Accept-Ranges': 'bytes',
    'Access-Control-Allow-Origin': '*',
    'Access-Control-Expose-Headers': 'Content-Range',
  };
  if (rangeHeader === undefined) {
    return { status: 200, headers: { ...headers, 'Content-Length': size }, body: streamFile(file, 0, size - 1) };
  }
  const { start, end } = byteRange(rangeHeader, size);
  if (start > end) return { status: 416, headers: { ...headers, 'Content-Range': `bytes */${size}` } };
  return {
    status: 206,
    headers: { ...headers, 'Content-Length': end - start + 1, 'Content-Range': `bytes ${start}-${end}/${size}` },
    body: streamFile(file, start, end),
  };
}

/** Reads a range header. What isn't a plain range (several parts, another unit) stands for the whole file. */
export function byteRange(header: string, size: number): { start: number; end: number } {
  const last = size - 1;
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(header.trim()) ?? [];
  if (from) return { start: Number(from), end: to ? Math.min(Number(to), last) : last };
  return { start: to ? Math.max(0, size - Number(to)) : 0, end: last };
}
