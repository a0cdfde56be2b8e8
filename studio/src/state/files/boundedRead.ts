import { translate } from '#studio/i18n/language.tsx';

/** Some file viewers hold whole files in memory, so they don't open files above these sizes. */

export const TEXT_LIMIT_MB = 20;
const FILE_LIMIT_MB = 100;

export class FileTooLargeError extends Error {
  constructor(limitMb: number) {
    super(translate('viewport.preview.too_large', '文件超过 {size} MB，无法在这里打开', { size: limitMb }));
  }
}

export class HttpStatusError extends Error {
  constructor({ status, statusText }: Response) {
    super(`HTTP ${status} ${statusText}`);
  }
}

/** Reads a file, but stops and throws above the size limit. */
export async function readBounded(
  address: string,
  signal?: AbortSignal,
  limitMb = FILE_LIMIT_MB,
): Promise<ArrayBuffer> {
  const response = await fetch(address, { signal, cache: 'no-store' });
  if (!response.ok) throw new HttpStatusError(response);
  const reader = response.body?.getReader();
  const limit = limitMb * 1024 ** 2;
  const announced = Number(response.headers.get('Content-Length'));
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  let size = 0;
  for (let chunk = await reader?.read(); chunk?.value; chunk = await reader?.read()) {
    size += chunk.value.length;
    if (Math.max(size, announced) > limit) {
      await reader?.cancel();
      throw new FileTooLargeError(limitMb);
    }
    chunks.push(chunk.value);
  }
  return new Blob(chunks).arrayBuffer();
}
