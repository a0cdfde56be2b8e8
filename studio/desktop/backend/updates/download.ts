import { createWriteStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { computeFileSha256 } from '../../pipeline/mediaFiles.ts';
import type { Release } from './releases.ts';

const REFUSED = '安装包校验失败，请重新下载';

export type ReportPercent = (percent: number) => void;

/** Downloads an installer and returns its path. Fails if it isn't the released file, since it will be run. */
export async function downloadInstaller(release: Release, folder: string, report: ReportPercent): Promise<string> {
  const { downloadUrl, sha256 } = release;
  const file = join(folder, installerName(release));
  const address = await downloadWithProgress(downloadUrl, file, report);
  const isReleased = sha256
    ? (await computeFileSha256(file)) === sha256.toLowerCase()
    : // Without a checksum, only an encrypted connection vouches for the file.
      address.startsWith('https:');
  if (isReleased) return file;
  await rm(file, { force: true }).catch(() => undefined);
  throw new Error(REFUSED);
}

/** The installer's file name. The version comes from a server, so no character in it may lead to another folder. */
function installerName({ version, downloadUrl }: Release): string {
  const extension = extname(new URL(downloadUrl).pathname) || (process.platform === 'darwin' ? '.dmg' : '.exe');
  return `Vantoro.AI-Studio-${version}-setup${extension}`.replace(/[^\w.-]/g, '_');
}

/** Downloads a file, and returns the address that it came from after all redirects. */
export async function downloadWithProgress(
  address: string,
  file: string,
  report: ReportPercent,
  signal?: AbortSignal,
): Promise<string> {
  const answer = await fetch(address, { signal });
  if (!answer.ok || !answer.body) throw new Error(`下载失败：HTTP ${answer.status}`);
  const total = Number.parseInt(answer.headers.get('content-length') ?? '', 10) || 0;
  let received = 0;
  let percent = 0;
  const count = async function* (pieces: AsyncIterable<Uint8Array>) {
    for await (const piece of pieces) {
      yield piece;
      received += piece.length;
      const now = total && Math.min(100, Math.round((received / total) * 100));
      if (now !== percent) report((percent = now));
    }
  };
  await pipeline(answer.body, count, createWriteStream(file));
  return answer.url;
}
