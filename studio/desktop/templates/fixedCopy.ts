// Copies a media file for a submission without locking it: a file that changes meanwhile fails the copy.
import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { constants, lstat, mkdir, open } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { PreparedTemplateAsset } from '../bridge/templateRecords.ts';
import { sameFile } from '../project/projectFs.ts';
import { isCountUpTo, TEMPLATE_ASSET_LIMIT, TEMPLATE_TEXT_LIMIT } from './rules.ts';
import { resolveTemplateSource } from './safePaths.ts';

export const NEW_PRIVATE_FILE = { flags: 'wx', flag: 'wx', mode: 0o600 };

export async function copyTemplateAsset(
  root: string,
  relativePath: string,
  destination: string,
  contentType: string,
): Promise<PreparedTemplateAsset> {
  const source = await resolveTemplateSource(root, relativePath);
  const before = await lstat(source);
  if (!before.isFile() || !isCountUpTo(before.size, TEMPLATE_ASSET_LIMIT)) {
    throw new Error(`模板素材必须是非空普通文件且不超过 512 MiB: ${relativePath}`);
  }
  if (contentType === 'application/json' && before.size > TEMPLATE_TEXT_LIMIT) {
    throw new Error(`Lottie JSON 素材不能超过 1 MiB: ${relativePath}`);
  }
  // Windows has no `O_NOFOLLOW`. There, only the checks of the path before and after keep links out.
  const file = await open(source, constants.O_RDONLY | constants.O_NOFOLLOW);
  try {
    if (!sameFile(before, await file.stat())) throw new Error(`素材在打开时发生变化: ${relativePath}`);
    await resolveTemplateSource(root, relativePath);
    await mkdir(dirname(destination), { recursive: true });
    const hash = createHash('sha256');
    let size = 0;
    async function* counted() {
      for await (const chunk of file.createReadStream({ autoClose: false }) as AsyncIterable<Buffer>) {
        size += chunk.length;
        if (size > TEMPLATE_ASSET_LIMIT) throw new Error('模板素材复制大小超限');
        hash.update(chunk);
        yield chunk;
      }
    }
    await pipeline(counted, createWriteStream(destination, NEW_PRIVATE_FILE));

    const after = await file.stat();
    const current = await lstat(await resolveTemplateSource(root, relativePath));
    const isWhole = size === before.size && (await lstat(destination)).size === size;
    if (!isWhole || !sameFile(before, after) || !sameFile(before, current)) {
      throw new Error(`素材在固定快照期间发生变化，请重新准备: ${relativePath}`);
    }
    return { relativePath, sha256: hash.digest('hex'), size, contentType };
  } finally {
    await file.close();
  }
}
