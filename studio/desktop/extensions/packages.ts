// Packs an extension's folder into a ZIP file, and moves such packages to and from the marketplace's storage.
import { createHash, randomUUID } from 'node:crypto';
import { createReadStream, createWriteStream, openAsBlob } from 'node:fs';
import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import { packFolder } from '../archive.ts';
import type { StorageFetch } from '../backend/objectStorage.ts';
import type { InstalledExtension, InstallOptions, PackageDigest, PackageUpload } from '../bridge/extensions.ts';
import { megabytes } from '../pipeline/shippedFiles.ts';
import { isPathInsideRoot, pathExists, realPath } from '../project/projectFs.ts';
import { renameWithRetries } from '../project/strictWrite.ts';
import { UNFINISHED_WRITE } from '../project/wholeFiles.ts';
import { readManifest } from './manifest.ts';
import { type ExtensionStore, MAX_EXTENSION_BYTES } from './store.ts';

const DOWNLOAD_TIMEOUT_MS = 180_000;
const UPLOAD_TIMEOUT_MS = 600_000;
/**
 * Accepts capitals too, so callers convert to lower case before they compare with a computed
 * digest.
 */
const SHA256 = /^[\da-f]{64}$/i;

export async function packageDevExtensionToZip(extensionDir: string, outputDir: string): Promise<string> {
  const manifest = await readManifest(extensionDir);
  if (!manifest) throw new Error('所选文件夹缺少合法的 manifest.json，无法打包');
  // The version becomes part of the file name, and the manifest check only asks for a string. A
  // version such as `1/2` would lead into a subfolder.
  if (/[/\\:]/.test(manifest.version)) throw new Error(`版本号不能用作文件名，无法打包：${manifest.version}`);
  // Listed before the output folder is made, so a refused link leaves nothing behind. The root is
  // a real path because `listPackagedFiles` compares real paths with it.
  const files = await listPackagedFiles(await realPath(extensionDir));
  await mkdir(outputDir, { recursive: true });
  const archive = join(outputDir, `${manifest.id}-${manifest.version}.zip`);
  // Lies beside the final file, so the rename stays on one volume and a half-written archive never
  // bears the final name.
  const temporary = `${archive}.tmp-${process.pid}-${Date.now()}`;
  try {
    await packFolder(extensionDir, temporary, undefined, files);
    await renameWithRetries(temporary, archive);
  } finally {
    // After a successful rename the file is gone, which `force` accepts.
    await rm(temporary, { force: true });
  }
  return archive;
}

/**
 * Lists the files to pack. A link out of the folder is refused, as it could publish a private file. `above` has the
 * real paths of the parent folders, so that a link to one of them can't cause an endless loop.
 */
async function listPackagedFiles(root: string, prefix = '', above = [root]): Promise<string[]> {
  const files: string[] = [];
  for (const name of await readdir(join(root, prefix))) {
    // Applies at every depth, so `.git` or `.env` in a subfolder is left out as well.
    if (name.startsWith('.') || UNFINISHED_WRITE.test(name)) continue;
    const path = prefix + name;
    const real = await realPath(join(root, path));
    // If `a/loop` links to `a`, its real path is already in `above`, so it is refused. A link to a
    // sibling folder passes, and its files are packed again under the link's path.
    if (!isPathInsideRoot(root, real) || above.includes(real)) {
      throw new Error(`链接指向扩展文件夹之外或它自己的上级，无法打包：${path}`);
    }
    const state = await stat(real);
    if (state.isDirectory()) files.push(...(await listPackagedFiles(root, `${path}/`, [...above, real])));
    else if (state.isFile()) files.push(path);
  }
  return files;
}

export async function packageInstalledExtensionToZip(store: ExtensionStore, id: string, outputDir?: string) {
  const folder = store.folderOf(id);
  if (!(await pathExists(folder))) throw new Error(`扩展 ${id} 未安装`);
  return packageDevExtensionToZip(folder, outputDir || join(tmpdir(), 'vantoro-ext-packages'));
}

/**
 * Hashes piece by piece, so a large package is never held in memory as a whole.
 */
export async function readExtensionPackageDigest(zipPath: string): Promise<PackageDigest> {
  const hash = createHash('sha256');
  let size = 0;
  for await (const piece of createReadStream(zipPath) as AsyncIterable<Buffer>) {
    hash.update(piece);
    size += piece.length;
  }
  return { sha256: hash.digest('hex'), size };
}

/** Replaces the messages of `fetch`, which say little more than "fetch failed". Errors of the disk are passed on. */
const explain =
  (failure: string) =>
  (cause: NodeJS.ErrnoException): never => {
    // Node sets `syscall` on system errors, such as a full disk while the download is written.
    if (cause.syscall) throw cause;
    const isLate = ['TimeoutError', 'AbortError'].includes(cause.name);
    throw new Error(
      `${failure}：${isLate ? '存储服务响应超时，请稍后重试' : '连接中断或地址被重定向，请检查网络后重试'}`,
      { cause },
    );
  };

export async function installExtensionFromUrl(
  store: ExtensionStore,
  { url, sha256, ...options }: InstallOptions & { url: string; sha256: string },
  storageFetch: StorageFetch,
): Promise<InstalledExtension> {
  if (!URL.canParse(url)) throw new Error('扩展包地址不合法');
  if (new URL(url).protocol !== 'https:') throw new Error('扩展包必须通过 HTTPS 下载');
  if (!SHA256.test(sha256)) throw new Error('缺少合法的包摘要（SHA-256）');
  // One signal covers both the request and the body, so the 180 seconds are for the whole
  // download.
  const signal = AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS);
  const response = await storageFetch(url, { redirect: 'error', signal }).catch(explain('下载扩展包失败'));
  if (!response.ok) {
    // The body won't be read, so it is cancelled to release the connection.
    await response.body?.cancel();
    throw new Error(`下载扩展包失败（HTTP ${response.status}）`);
  }
  // Spares a download that is announced as too large. A missing header gives 0 and passes this
  // check.
  const size = Number(response.headers.get('content-length'));
  if (size > MAX_EXTENSION_BYTES) {
    await response.body?.cancel();
    const limit = megabytes(MAX_EXTENSION_BYTES, 0);
    throw new Error(`下载扩展包失败：文件有 ${megabytes(size, 0)} MB，上限是 ${limit} MB`);
  }
  const download = join(tmpdir(), `vantoro-ext-${randomUUID()}.zip`);
  try {
    // `pipeline` needs the signal too: after a garbage collection `fetch` no longer passes it on to the body, and a
    // stalled download would never end.
    const body = response.body ? Readable.fromWeb(response.body as ReadableStream) : Readable.from([]);
    await pipeline(body, createWriteStream(download), { signal }).catch(explain('下载扩展包失败'));
    // The digest is taken from the file on disk, the same one that is installed next.
    if ((await readExtensionPackageDigest(download)).sha256 !== sha256.toLowerCase()) {
      throw new Error('扩展包校验失败：SHA-256 与商城记录不一致');
    }
    // The `await` matters: without it, `finally` would delete the file while the store is still
    // reading it.
    return await store.installExtensionFromZip(download, options);
  } finally {
    // A failed clean-up is only logged, so it can't replace the result or an earlier error.
    await rm(download, { force: true }).catch((error: unknown) => console.warn('[extensionsFs]', error));
  }
}

export async function uploadExtensionPackage(
  { zipPath, uploadUrl, sha256, size }: PackageUpload,
  storageFetch: StorageFetch,
): Promise<void> {
  if (new URL(uploadUrl).protocol !== 'https:') throw new Error('上传地址必须为 HTTPS');
  if (!SHA256.test(sha256)) throw new Error('包摘要不合法');
  // Hashed again just before sending, since the file may have changed after its digest was
  // declared.
  const digest = await readExtensionPackageDigest(zipPath);
  if (digest.sha256 !== sha256.toLowerCase() || digest.size !== size) {
    throw new Error('本地扩展包与声明摘要/大小不一致，请重新打包');
  }
  // The declared size has just been confirmed, so it can serve as `Content-Length`. A redirect
  // counts as a failure, so the package goes to no other address.
  const response = await storageFetch(uploadUrl, {
    method: 'PUT',
    headers: { 'Content-Type': 'application/zip', 'Content-Length': String(size), 'x-oss-object-acl': 'private' },
    body: await openAsBlob(zipPath),
    redirect: 'error',
    signal: AbortSignal.timeout(UPLOAD_TIMEOUT_MS),
  }).catch(explain('扩展包上传失败'));
  // Comes before the status check, so the connection is released on success and on failure.
  await response.body?.cancel();
  if (!response.ok) throw new Error(`扩展包上传失败（HTTP ${response.status}）`);
}
