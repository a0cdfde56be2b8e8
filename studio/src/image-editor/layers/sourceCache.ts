/** An editor's cache of pictures. Crops, previews and saves read the same picture often, so it is downloaded once. */
import { delay } from '#studio/core-api/waiting.ts';
import { translate, type TextValues } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { getLruEntry, setLruEntry } from '#studio/platform/lru.ts';

const MAX_IMAGE_BLOB_CACHE_ENTRIES = 5;
const FETCH_MAX_ATTEMPTS = 3;
const FETCH_RETRY_BASE_DELAY_MS = 400;

/** Caches pictures as blobs. Once the editor closes, which aborts `signal`, nothing more is requested. */
export function createImageBlobCache(signal: AbortSignal): (url: string) => Promise<Blob> {
  const downloads = new Map<string, Promise<Blob>>();
  return function fetchImageAsBlob(url) {
    if (/^(?:data|blob):/.test(url)) return download(url, signal);
    const known = getLruEntry(downloads, url);
    if (known) return known;
    const started = download(url, signal);
    setLruEntry(downloads, url, started, MAX_IMAGE_BLOB_CACHE_ENTRIES);
    started.catch(() => downloads.delete(url));
    return started;
  };
}

const failure = (key: string, text: string, values?: TextValues) =>
  new Error(translate(`canvas.imageNode.useImageBlobCache.${key}`, text, values));

async function download(url: string, signal: AbortSignal): Promise<Blob> {
  const response = await request(url, signal);
  const { status } = response;
  if (response.ok) return response.blob();
  if (status === 401) throw failure('loginExpired', '登录已过期，请刷新页面重新登录');
  if (status === 404) throw failure('imageNotFound', '原图不存在（可能已被删除）');
  if (status >= 500) throw failure('serverBusy', '服务器繁忙，请稍后重试');
  throw failure('loadFailedWithStatus', '图片加载失败 ({status})', { status });
}

/** Sends a request, and again if the network fails, but not after an error from the server. */
async function request(url: string, signal: AbortSignal, attempt = 1): Promise<Response> {
  if (signal.aborted) throw failure('editorClosed', '编辑器已关闭');
  try {
    return await fetch(url);
  } catch (error) {
    if (attempt === FETCH_MAX_ATTEMPTS) throw unanswered(new URL(url, location.origin), error);
    await delay(FETCH_RETRY_BASE_DELAY_MS * attempt);
    return request(url, signal, attempt + 1);
  }
}

function unanswered(url: URL, error: unknown): Error {
  const values = { resource: describeResourceUrl(url), rawMessage: errorText(error) };
  const key = url.origin === location.origin ? 'sameOriginReadFailed' : 'corsReadFailed';
  return failure(key, '原图读取失败。资源：{resource}。原始错误：{rawMessage}', values);
}

/** Shortens an address for an error message. The query is left out, since it may contain a signature. */
function describeResourceUrl({ protocol, hostname, pathname }: URL): string {
  if (!protocol.startsWith('http')) return protocol.slice(0, -1);
  const folders = pathname.split('/').filter(Boolean);
  const name = folders.pop() ?? '';
  const isLong = folders.length > 1 && folders.join('/').length > 48;
  return [hostname, ...(isLong ? [folders[0], '…', folders.at(-1)] : folders), name].join('/');
}
