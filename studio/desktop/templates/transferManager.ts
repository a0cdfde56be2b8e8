// The main process's half of a submission: makes a fixed copy of the work, and uploads its media by their digests.
import { createReadStream } from 'node:fs';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { StorageFetch } from '../backend/objectStorage.ts';
import type { PreparedTemplate, PreparedTemplateAsset, TemplateUploadProgress } from '../bridge/templateRecords.ts';
import { isPathInsideRoot, realPath } from '../project/projectFs.ts';
import { validateTemplateUploadUrl } from './addresses.ts';
import { STALL_MS } from './fetching.ts';
import { copyTemplateAsset, NEW_PRIVATE_FILE } from './fixedCopy.ts';
import {
  isStructurePath,
  TEMPLATE_FILE_LIMIT,
  templateContentType,
  validateTemplatePath,
} from '../bridge/templatePaths.ts';
import { is64Hex, validateTemplateEntries } from './rules.ts';
import { isRecord } from '../unknownValues.ts';

const MAX_TASKS = 4;
const MAX_ATTEMPTS = 4;
const UPLOAD_TIMEOUT_MS = 10 * 60 * 1000;
const CONVERTED_SOURCE = /^build\/dist\/assets\/[0-9a-f]{64}\.[a-z0-9]+$/i;

export interface TemplateTransferOptions {
  tasksRoot: string;
  /** Returns the project's real path, or throws if the window may not submit it. */
  authorizeRoot: (owner: number, root: unknown) => Promise<string>;
  fetch?: StorageFetch;
}

interface TemplateTransferTask {
  owner: number;
  dir: string;
  /** This map and the next two have the files' digests as keys. */
  assets: Map<string, PreparedTemplateAsset>;
  attempts: Map<string, number>;
  active: Map<string, { cancel: AbortController; ended: Promise<void> }>;
  releasing: boolean;
}

export class TemplateTransferManager {
  private readonly tasks = new Map<string, TemplateTransferTask>();
  /** How many preparations each window has running. */
  private readonly preparing = new Map<number, number>();
  /** Settles when leftover task folders are deleted. No other studio can be using them. */
  private cleared: Promise<void> | undefined;

  constructor(private readonly options: TemplateTransferOptions) {}

  async prepare(owner: number, request: unknown): Promise<PreparedTemplate> {
    if (!isRecord(request)) throw new Error('模板 prepare 参数不合法');
    const entries = validateTemplateEntries(request.entries);
    const sources = validateSources(request.relativePaths, request.sources);
    const root = await this.options.authorizeRoot(owner, request.projectRoot);
    const running = this.preparing.get(owner) ?? 0;
    if (running + this.taskIdsOf(owner).length >= MAX_TASKS) throw new Error(`当前窗口模板任务数量超限 (${MAX_TASKS})`);
    this.preparing.set(owner, running + 1);
    let dir: string | undefined;
    try {
      dir = await this.createTaskFolder(root);
      const assets = await fixCopy(root, dir, entries, sources);
      const task = { owner, dir, assets: byDigest(assets), attempts: new Map(), active: new Map(), releasing: false };
      this.tasks.set(basename(dir), task);
      return { taskId: basename(dir), assets };
    } catch (error) {
      if (dir) await rm(dir, { recursive: true, force: true });
      throw error;
    } finally {
      this.preparing.set(owner, this.preparing.get(owner)! - 1);
    }
  }

  async upload(owner: number, request: unknown, onProgress: (progress: TemplateUploadProgress) => void): Promise<void> {
    if (!isRecord(request)) throw new Error('模板 upload 参数不合法');
    const task = this.getTask(owner, request.taskId);
    if (task.releasing) throw new Error('模板任务正在释放');
    const { sha256 } = request;
    if (!is64Hex(sha256)) throw new Error('素材摘要必须是完整 SHA-256');
    const asset = task.assets.get(sha256);
    if (!asset) throw new Error('素材摘要不属于此固定快照');
    const url = validateTemplateUploadUrl(request.uploadUrl);
    if (task.active.has(sha256)) throw new Error('此素材正在上传');
    const attempt = (task.attempts.get(sha256) ?? 0) + 1;
    if (attempt > MAX_ATTEMPTS) throw new Error(`素材上传次数已达上限 (${MAX_ATTEMPTS})，请重新准备投稿任务`);
    task.attempts.set(sha256, attempt);

    const cancel = new AbortController();
    const ended = this.putAsset(task, asset, url, cancel, (completedBytes) =>
      onProgress({ taskId: basename(task.dir), sha256, attempt, completedBytes, totalBytes: asset.size }),
    );
    task.active.set(sha256, { cancel, ended });
    await ended.finally(() => task.active.delete(sha256));
  }

  /** Cancels the task's uploads, and deletes its folder only when they have ended. */
  async release(owner: number, taskId: unknown): Promise<void> {
    const task = this.getTask(owner, taskId);
    task.releasing = true;
    const uploads = [...task.active.values()];
    for (const { cancel } of uploads) cancel.abort(new Error('模板任务已释放'));
    await Promise.allSettled(uploads.map(({ ended }) => ended));
    if (dirname(task.dir) !== (await this.tasksFolder())) throw new Error('模板任务目录不合法');
    await rm(task.dir, { recursive: true, force: true, maxRetries: 3 });
    this.tasks.delete(basename(task.dir));
  }

  async releaseOwner(owner: number): Promise<void> {
    for (const taskId of this.taskIdsOf(owner)) await this.release(owner, taskId);
  }

  private getTask(owner: number, taskId: unknown): TemplateTransferTask {
    const task = this.tasks.get(taskId as string);
    if (task?.owner !== owner) throw new Error('模板任务不存在或不属于当前窗口');
    return task;
  }

  private taskIdsOf(owner: number): string[] {
    return [...this.tasks].filter(([, task]) => task.owner === owner).map(([taskId]) => taskId);
  }

  private async tasksFolder(): Promise<string> {
    await mkdir(this.options.tasksRoot, { recursive: true, mode: 0o700 });
    return realPath(this.options.tasksRoot);
  }

  private async createTaskFolder(projectRoot: string): Promise<string> {
    const parent = await this.tasksFolder();
    if (isPathInsideRoot(projectRoot, parent)) throw new Error('模板任务目录必须位于源工程之外');
    await (this.cleared ??= dropTasks(parent));
    return mkdtemp(join(parent, 'task-'));
  }

  private async putAsset(
    { dir }: TemplateTransferTask,
    { relativePath, contentType, size }: PreparedTemplateAsset,
    url: string,
    cancel: AbortController,
    onBytes: (sent: number) => void,
  ): Promise<void> {
    onBytes(0);
    const file = createReadStream(join(dir, relativePath));
    const timeOut = () => cancel.abort(new Error('模板素材上传超时'));
    const timer = setTimeout(timeOut, UPLOAD_TIMEOUT_MS);
    // The author can't close a running submission, so a dead connection must fail before the whole time is up.
    const stall = setTimeout(timeOut, STALL_MS);
    async function* counted() {
      let sent = 0;
      for await (const chunk of file as AsyncIterable<Buffer>) {
        stall.refresh();
        onBytes((sent += chunk.length));
        yield chunk;
      }
    }
    try {
      const response = await (this.options.fetch ?? fetch)(url, {
        method: 'PUT',
        headers: { 'Content-Type': contentType, 'Content-Length': String(size), 'x-oss-object-acl': 'private' },
        // Node needs `duplex` to stream a body, but the types for pages don't know it.
        ...({ body: counted(), duplex: 'half' } as object),
        redirect: 'error',
        signal: cancel.signal,
      });
      await response.body?.cancel();
      if (!response.ok) throw new Error(`OSS 素材上传失败 (HTTP ${response.status})`);
    } finally {
      clearTimeout(timer);
      clearTimeout(stall);
      file.destroy();
    }
  }
}

async function dropTasks(parent: string): Promise<void> {
  const tasks = (await readdir(parent)).filter((name) => name.startsWith('task-'));
  await Promise.allSettled(tasks.map((name) => rm(join(parent, name), { recursive: true, maxRetries: 3 })));
}

/** Returns the project's file to read for each path of the template. */
function validateSources(relativePaths: unknown, converted: unknown): Map<string, string> {
  if (!Array.isArray(relativePaths) || relativePaths.length > TEMPLATE_FILE_LIMIT) {
    throw new Error('模板素材清单数量超限');
  }
  const sources = new Map(relativePaths.map(validateTemplatePath).map((path) => [path, path]));
  const taken = new Set<string>();
  for (const path of sources.keys()) {
    templateContentType(path);
    if (isStructurePath(path) || taken.has(path.toLowerCase())) throw new Error(`模板路径冲突: ${path}`);
    taken.add(path.toLowerCase());
  }
  for (const [path, source] of Object.entries(isRecord(converted) ? converted : {})) {
    if (!sources.has(validateTemplatePath(path))) throw new Error(`模板转码源映射的逻辑路径不在清单内: ${path}`);
    if (typeof source !== 'string' || !CONVERTED_SOURCE.test(source)) {
      throw new Error(`模板转码源映射的来源不合法: ${String(source)}`);
    }
    templateContentType(source);
    sources.set(path, source);
  }
  return sources;
}

async function fixCopy(root: string, dir: string, entries: [string, string][], sources: Map<string, string>) {
  for (const [path, text] of entries) {
    await mkdir(dirname(join(dir, path)), { recursive: true });
    await writeFile(join(dir, path), text, NEW_PRIVATE_FILE);
  }
  const assets: PreparedTemplateAsset[] = [];
  for (const [relativePath, source] of sources) {
    const copy = await copyTemplateAsset(root, source, join(dir, relativePath), templateContentType(relativePath));
    assets.push({ ...copy, relativePath });
  }
  return assets;
}

function byDigest(assets: PreparedTemplateAsset[]): Map<string, PreparedTemplateAsset> {
  const last = new Map(assets.map((asset) => [asset.sha256, asset]));
  const differs = ({ sha256, size, contentType }: PreparedTemplateAsset) =>
    last.get(sha256)!.size !== size || last.get(sha256)!.contentType !== contentType;
  if (assets.some(differs)) throw new Error('同摘要素材的大小与类型必须一致');
  return last;
}
