import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { errorCode } from '../project/strictWrite.ts';
import { type BuildCancelToken, TRANSCODE_CANCELLED } from './buildCancellation.ts';

export async function getNonEmptyMediaFileSize(path: string): Promise<number> {
  const state = await stat(path).catch((cause: unknown) => {
    throw errorCode(cause) === 'ENOENT' ? new Error(`Media output does not exist: ${path}`, { cause }) : cause;
  });
  if (!state.isFile() || state.size === 0) throw new Error(`Media output must be a non-empty file: ${path}`);
  return state.size;
}

export async function computeFileSha256(path: string, cancelToken?: BuildCancelToken): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(path, { highWaterMark: 256 * 1024 })) {
    if (cancelToken?.isCancelled) throw new Error(TRANSCODE_CANCELLED);
    hash.update(chunk as Buffer);
  }
  return hash.digest('hex');
}
