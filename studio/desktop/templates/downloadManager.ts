// Turns templates into drafts: with their media, or as cloud drafts whose media come later.
import { randomUUID } from 'node:crypto';
import { constants, copyFile, mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { ingestPloqEntries } from '#schema/loader.ts';
import type { StorageFetch } from '../backend/objectStorage.ts';
import { createQueues } from '../bridge/queue.ts';
import type { ProjectMeta } from '../bridge/records.ts';
import type { LocalizeRequest, LocalizeResult, TemplateDraft } from '../bridge/templateRecords.ts';
import { commitSnapshot } from '../project/snapshotJournal.ts';
import { buildDraft } from './draftFolder.ts';
import { CANCELLED, runConcurrent, TemplateSource } from './fetching.ts';
import { localizeDraft } from './localize.ts';
import { patchTemplateIdentity, type TemplateManifest } from './manifest.ts';
import { readMarker, writeMarker } from './marker.ts';
import { type OnProgress, ProgressReport } from './progress.ts';
import { templateDownloadId, templateDownloadRequestId, templateReviewDownloadRequest } from './requests.ts';
import { isCountUpTo, TEMPLATE_DOWNLOAD_TIMEOUT, TEMPLATE_DOWNLOAD_TOTAL_LIMIT } from './rules.ts';
import { messageOf } from '../unknownValues.ts';
import { realPath } from '../project/projectFs.ts';

export interface TemplateDownloadDeps {
  getBackendBaseUrl: () => string;
  getDraftsDirectory: () => Promise<string>;
  writeProjectMeta: (projectRoot: string, meta: ProjectMeta) => Promise<void>;
  touchRecentProject: (projectRoot: string, title: string) => Promise<void>;
  /** Set for templates that wait for review, which are fetched with a ticket. */
  downloadMode?: 'review';
  totalLimit?: number;
  timeoutMs?: number;
  fetch?: StorageFetch;
  /** Gets the addresses of each template's media, as the backend has given them. */
  onAddresses?: (addresses: string[]) => Promise<void>;
}

/** A draft in the making. */
interface Staged {
  manifest: TemplateManifest;
  /** The story files with the new work's identity. */
  entries: Record<string, string>;
  payload: string;
  report: ProgressReport;
  cancel: AbortController;
}

const nothing = () => {};
/** One change of a project's marker at a time, since each reads the file and writes all of it back. */
const inProjectOrder = createQueues();

export class TemplateDownloadManager {
  /** Running tasks, by the id of the window that asked. */
  private readonly active = new Map<number, AbortController>();
  private readonly source: TemplateSource;
  private readonly isReview: boolean;

  constructor(private readonly deps: TemplateDownloadDeps) {
    const { totalLimit = TEMPLATE_DOWNLOAD_TOTAL_LIMIT } = deps;
    if (!isCountUpTo(totalLimit, TEMPLATE_DOWNLOAD_TOTAL_LIMIT)) {
      throw new Error('模板下载总量配置必须在 1 字节至 16 GiB 内');
    }
    const { getBackendBaseUrl, onAddresses = async () => {} } = deps;
    this.source = new TemplateSource(deps.fetch ?? fetch, getBackendBaseUrl, totalLimit, onAddresses);
    this.isReview = deps.downloadMode === 'review';
  }

  async download(owner: number, request: unknown, progress: OnProgress = nothing, assertOwner = nothing) {
    const written: Pick<TemplateDraft, 'snapshot'> = {};
    const draft = await this.makeDraft('download', owner, request, progress, assertOwner, async (staged) => {
      await this.downloadAssets(staged);
      await commitStory(staged);
      for (const [path, text] of Object.entries(staged.entries)) {
        const readBack = await readFile(join(staged.payload, path), 'utf8');
        if (readBack !== text) throw new Error('模板结构文件提交后原文校验失败');
      }
      if (this.isReview) written.snapshot = ingestPloqEntries(staged.entries);
    });
    return { ...draft, ...written };
  }

  openOnline(owner: number, request: unknown, progress: OnProgress = nothing, assertOwner = nothing) {
    return this.makeDraft('online', owner, request, progress, assertOwner, async (staged) => {
      await commitStory(staged);
      const { id: templateId, title, assets } = staged.manifest;
      const remote = Object.entries(assets).map(
        ([path, { sha256, size, downloadUrl }]) => [path, { sha256, size, downloadUrl, downloaded: false }] as const,
      );
      const marker = { version: 1, templateId, title, signedAt: Date.now(), review: this.isReview } as const;
      await writeMarker(staged.payload, { ...marker, assets: Object.fromEntries(remote) });
    });
  }

  /** Downloads a cloud draft's media, without a time limit. The page deletes the marker file once all are local. */
  async localize(
    owner: number,
    projectRoot: string,
    request: Omit<LocalizeRequest, 'projectRoot'> = {},
    progress: OnProgress = nothing,
  ): Promise<LocalizeResult> {
    if (this.isReview) throw new Error('审核模板不支持本地化');
    return this.operate(owner, null, async (cancel) => {
      const root = await realPath(projectRoot);
      return inProjectOrder(root, () =>
        localizeDraft(this.source, { ...request, projectRoot: root }, cancel, progress),
      );
    });
  }

  /** Renews the signed addresses, and returns the new marker as JSON. */
  refreshOnline(owner: number, projectRoot: string, { ticket64hex }: { ticket64hex?: string } = {}): Promise<string> {
    const renew = async (cancel: AbortSignal) => {
      const marker = await readMarker(projectRoot);
      // oxlint-disable-next-line typescript/no-unnecessary-boolean-literal-compare -- the file may say anything
      const isReview = marker.review === true;
      if (isReview && !ticket64hex) throw new Error('审核云端草稿刷新签名需要 ticket');
      const { assets } = await this.source.fetchManifest(marker.templateId, isReview ? ticket64hex : undefined, cancel);
      for (const [path, asset] of Object.entries(marker.assets)) {
        const fresh = assets[path];
        // Changed files get no new address, since this draft refers to the old files.
        if (fresh?.sha256 === asset.sha256 && fresh.size === asset.size) asset.downloadUrl = fresh.downloadUrl;
      }
      marker.signedAt = Date.now();
      await writeMarker(projectRoot, marker);
      return JSON.stringify(marker);
    };
    return this.operate(owner, TEMPLATE_DOWNLOAD_TIMEOUT, async ({ signal }) =>
      inProjectOrder(await realPath(projectRoot), () => renew(signal)),
    ).catch(withoutTicket(ticket64hex, '审核云端草稿刷新签名失败'));
  }

  cancelOwner(owner: number): void {
    this.active.get(owner)?.abort(new Error(CANCELLED));
  }

  private async operate<T>(owner: number, timeoutMs: number | null, work: (cancel: AbortController) => Promise<T>) {
    if (this.active.has(owner)) throw new Error('当前窗口正在下载模板，请勿重复下载');
    const cancel = new AbortController();
    const timer = timeoutMs === null ? undefined : setTimeout(() => this.cancelOwner(owner), timeoutMs);
    this.active.set(owner, cancel);
    try {
      return await work(cancel);
    } finally {
      clearTimeout(timer);
      this.active.delete(owner);
    }
  }

  private async makeDraft(
    kind: 'download' | 'online',
    owner: number,
    request: unknown,
    progress: OnProgress,
    assertOwner: () => void,
    fill: (staged: Staged) => Promise<void>,
  ): Promise<TemplateDraft> {
    const { templateId, ticket64hex } = this.isReview
      ? templateReviewDownloadRequest(request)
      : { templateId: templateDownloadId(request), ticket64hex: undefined };
    const report = new ProgressReport(progress, templateId, templateDownloadRequestId(request as object));
    const {
      getDraftsDirectory,
      writeProjectMeta,
      touchRecentProject,
      timeoutMs = TEMPLATE_DOWNLOAD_TIMEOUT,
    } = this.deps;

    return this.operate(owner, timeoutMs, async (cancel) => {
      const assertWanted = () => {
        cancel.signal.throwIfAborted();
        assertOwner();
      };
      report.emit('manifest');
      const manifest = await this.source.fetchManifest(templateId, ticket64hex, cancel.signal);
      const { title } = manifest;
      const bundleId = randomUUID();
      const entries = patchTemplateIdentity(manifest, bundleId);
      const origin = (this.isReview || kind === 'online') && { sourceTemplateID: templateId };
      const projectRoot = await buildDraft({
        drafts: await getDraftsDirectory(),
        title,
        assertWanted,
        async fill(payload) {
          await fill({ manifest, entries, payload, report, cancel });
          await writeProjectMeta(payload, { bundleId, title, importedAt: Date.now(), schemaVersion: 1, ...origin });
        },
      });
      assertWanted();
      await touchRecentProject(projectRoot, title);
      report.emit('done');
      return { projectRoot };
    }).catch(withoutTicket(ticket64hex, '审核模板下载失败'));
  }

  /** Downloads all media. Equal files are fetched once, and copied. */
  private async downloadAssets({ manifest: { assets }, payload, report, cancel }: Staged): Promise<void> {
    const pathsByDigest = new Map<string, [first: string, ...copies: string[]]>();
    for (const [path, { sha256, size }] of Object.entries(assets)) {
      report.totalBytes += size;
      pathsByDigest.set(sha256, [...(pathsByDigest.get(sha256) ?? []), path]);
    }
    report.emit('assets');
    for (const folder of new Set(Object.keys(assets).map(dirname))) {
      await mkdir(join(payload, folder), { recursive: true });
    }
    await runConcurrent(pathsByDigest.values(), cancel, async ([first, ...copies]) => {
      const [asset, file] = [assets[first]!, join(payload, first)];
      await report.follow(first, asset.size, (onBytes) =>
        this.source.downloadAsset(asset, file, cancel.signal, onBytes),
      );
      for (const path of copies) {
        cancel.signal.throwIfAborted();
        await copyFile(file, join(payload, path), constants.COPYFILE_EXCL);
        report.done(path, asset.size);
      }
    });
  }
}

async function commitStory({ entries, payload, report, cancel }: Staged): Promise<void> {
  report.emit('committing');
  cancel.signal.throwIfAborted();
  await commitSnapshot(payload, entries);
}

/** Replaces an error that contains the ticket, which must reach neither the page nor a log. */
const withoutTicket = (ticket: string | undefined, replacement: string) => (error: unknown) => {
  throw ticket && messageOf(error).includes(ticket) ? new Error(replacement) : error;
};
