// Signed addresses of the object storage. Only their form is checked here; the storage verifies signature and expiry.
import { VTS_OSS_DOMAIN } from '../backend/objectStorage.ts';

const MAX_ADDRESS_LENGTH = 16_384;
/** What stands before the domain: a bucket, if any, and the region's endpoint. */
const BUCKET_AND_ENDPOINT = /^([a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?\.)?oss(-[a-z0-9]+)+$/;
const VERIFIED_OBJECT = /^\/template-verified\/[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

export function validateTemplateUploadUrl(value: unknown): string {
  if (typeof value !== 'string' || value.length > MAX_ADDRESS_LENGTH) throw new Error('OSS 上传地址不合法');
  const url = new URL(value);
  if (!isStorage(url) || url.pathname === '/') throw new Error(`只允许 HTTPS OSS ${VTS_OSS_DOMAIN} 签名对象上传地址`);
  if (!isSigned(url.searchParams)) throw new Error('OSS 上传地址缺少完整签名 query');
  return url.href;
}

export function validateTemplateDownloadUrl(value: unknown): string {
  if (typeof value !== 'string' || value.length > MAX_ADDRESS_LENGTH || !URL.canParse(value)) {
    throw new Error('模板下载地址不合法');
  }
  const url = new URL(value);
  if (!isStorage(url) || !VERIFIED_OBJECT.test(url.pathname)) {
    throw new Error('模板只允许 HTTPS OSS template-verified 对象下载');
  }
  if (!isSigned(url.searchParams)) throw new Error('模板下载地址缺少 OSS 签名');
  return url.href;
}

export function isTemplateAddress(value: unknown): boolean {
  try {
    return validateTemplateDownloadUrl(value) === value;
  } catch {
    return false;
  }
}

function isStorage({ protocol, hostname, username, password, port, hash }: URL): boolean {
  const domain = `.${VTS_OSS_DOMAIN}`;
  const isHost = hostname.endsWith(domain) && BUCKET_AND_ENDPOINT.test(hostname.slice(0, -domain.length));
  return isHost && protocol === 'https:' && !username && !password && !port && !hash;
}

function isSigned(query: URLSearchParams): boolean {
  const once = (key: string) => query.getAll(key).length === 1 && query.get(key) !== '';
  const isNumber = (key: string) => once(key) && /^\d+$/.test(query.get(key)!);
  const isVersion1 = ['OSSAccessKeyId', 'Signature'].every(once) && isNumber('Expires');
  const isVersion4 =
    query.get('x-oss-signature-version') === 'OSS4-HMAC-SHA256' &&
    ['x-oss-signature', 'x-oss-credential', 'x-oss-date'].every(once) &&
    isNumber('x-oss-expires');
  return isVersion1 || isVersion4;
}
