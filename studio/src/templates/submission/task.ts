/** Submits a work as a template. A failed run can be repeated, and then skips files that are already uploaded. */
import type { PloqSnapshot } from '#schema';
import { TemplateApiError } from '#studio/auth/template-service/request.ts';
import { type SubmissionInput, templateSubmissionApi as api } from '#studio/auth/template-service/submission.ts';
import { translate } from '#studio/i18n/language.tsx';
import type { PreparedTemplate, PreparedTemplateAsset, VantoroDesktop } from '#studio/platform/desktopBridge.ts';
import { packPloqEntries } from '#studio/state/bundle/pack.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import type { OnTranscodeProgress, TranscodedWork } from './transcode.ts';

/**
 * A file of exactly 512 MiB still passes.
 */
const MAX_ASSET_BYTES = 512 * 2 ** 20;
/**
 * Applies to the whole request as JSON, story and file list together.
 */
const MAX_INPUT_BYTES = 2 ** 20;

/**
 * Without the cast, the type derived from this object would have a plain string as its phase.
 */
export const initialSubmissionProgress = {
  phase: 'preparing' as 'preparing' | 'transcoding' | 'uploading' | 'verifying' | 'submitting' | 'done',
  /** Files with the same content are counted once. Reused files were already on the backend. */
  uploaded: 0,
  reused: 0,
  total: 0,
  uploadedBytes: 0,
  reusedBytes: 0,
  totalBytes: 0,
  transcodeCurrent: 0,
  transcodeTotal: 0,
  submitted: false,
};
export type SubmissionProgress = typeof initialSubmissionProgress;

/**
 * Each name is also the end of a translation key, and the text shown if there is no translation.
 */
type Failure =
  | 'ownerChanged'
  | 'busy'
  | 'missingAssets'
  | 'invalidAsset'
  | 'structureTooLarge'
  | 'invalidSign'
  | 'noBridge';

export class TemplateSubmissionError extends Error {
  constructor(readonly failure: Failure) {
    super(translate(`templateSubmission.${failure}`, failure));
  }
}

export interface SubmissionOptions {
  /** The work at the time of the first run. */
  snapshot: PloqSnapshot;
  projectRoot: string;
  title: string;
  description: string;
  bridge: Pick<VantoroDesktop['templates'], 'prepare' | 'upload' | 'release' | 'onUploadProgress'>;
  onProgress: (progress: SubmissionProgress) => void;
  transcode: (snapshot: PloqSnapshot, projectRoot: string, onProgress: OnTranscodeProgress) => Promise<TranscodedWork>;
}

/**
 * The state of one distinct content. It outlives a failed run, so the next one knows whether to
 * upload, to confirm or to skip.
 */
interface Upload {
  /**
   * Compared with the attempt number in the bridge's events, so it must go up by one with each
   * upload.
   */
  attempts: number;
  sentBytes: number;
  /** The upload's token. A later run can still confirm the upload with it. */
  token?: string;
  isComplete?: boolean;
}

/**
 * Runs the steps in order and keeps the result of each in a field, so that a repeated run resumes
 * at the step that failed. The options are fixed, so another title or snapshot needs a new task.
 */
export class TemplateSubmissionTask {
  private progress = initialSubmissionProgress;
  /**
   * Set only once the final copy exists. A failure before that repeats the whole preparation,
   * conversion included.
   */
  private prepared?: PreparedTemplate & { entries: Record<string, string>; relativePaths: string[] };
  private submissionId?: string;
  /**
   * By digest, so files with the same content share one upload.
   */
  private readonly uploads = new Map<string, Upload>();
  private isRunning = false;
  private isClosed = false;

  constructor(private readonly options: SubmissionOptions) {}

  async run(): Promise<void> {
    if (this.isRunning) throw new TemplateSubmissionError('busy');
    this.check();
    this.isRunning = true;
    try {
      const { taskId, assets, entries, relativePaths } = this.prepared ?? (await this.prepare());
      const distinct = distinctAssets(assets, relativePaths);
      this.publish({ total: distinct.length, totalBytes: distinct.reduce((sum, { size }) => sum + size, 0) });
      // If creating fails, the id stays unset and the next run tries again. Otherwise later runs
      // use the same submission.
      const id = (this.submissionId ??= (await api.create(this.input(entries, assets))).id);
      // One file at a time. The first failure ends the run, but the files before it stay complete.
      for (const asset of distinct) await this.deliver(id, taskId, asset);
      this.check();
      // A run after a successful one sends nothing.
      if (this.progress.submitted) return;
      this.publish({ phase: 'submitting' });
      await api.submit(id);
      this.check();
      this.publish({ submitted: true, phase: 'done' });
    } finally {
      this.isRunning = false;
    }
  }

  /** Ends the task for good, even while it runs. If this fails, it can be called again. */
  async release(): Promise<void> {
    // Set before the wait below, so a run in progress stops at its next check.
    this.isClosed = true;
    // The copy is forgotten only after the bridge has released it, so a failed release can be
    // repeated.
    if (this.prepared) await this.options.bridge.release(this.prepared.taskId);
    this.prepared = undefined;
  }

  /**
   * Needed after each wait in a run, since the task may have been released in the meantime.
   */
  private check(): void {
    if (this.isClosed) throw new TemplateSubmissionError('ownerChanged');
  }

  private publish(change: Partial<SubmissionProgress>): void {
    // Summed afresh from the uploads, so whoever changes `sentBytes` only has to publish, even
    // with an empty change. Reused files stay at 0 here and count in `reusedBytes`.
    const uploadedBytes = [...this.uploads.values()].reduce((sum, { sentBytes }) => sum + sentBytes, 0);
    this.progress = { ...this.progress, ...change, uploadedBytes };
    this.options.onProgress(this.progress);
  }

  /** Has the main process make a fixed copy of the work, from which the media are uploaded. */
  private async prepare() {
    const { snapshot, projectRoot, bridge, transcode } = this.options;
    await projectSaveController.flush(projectRoot);
    this.check();

    // Check the story and the folder first, since the conversion of videos takes long.
    const story = Object.fromEntries(packPloqEntries(snapshot));
    // Called only for its size check. The file list isn't known yet, so the check in `run` can
    // still fail.
    this.input(story, []);
    // A trial copy without media, given back at once.
    await bridge.release((await bridge.prepare({ projectRoot, entries: story, relativePaths: [] })).taskId);
    this.check();
    this.publish({ phase: 'transcoding', transcodeCurrent: 0, transcodeTotal: 0 });
    const { relativePaths, sources, ...work } = await transcode(snapshot, projectRoot, ({ current, total }) =>
      this.publish({ transcodeCurrent: current, transcodeTotal: total }),
    );
    this.check();
    const entries = Object.fromEntries(packPloqEntries(work.snapshot));
    const copy = await bridge.prepare({ projectRoot, entries, relativePaths, sources });
    // Kept before the check for closing: a release during the copying found nothing to release, so
    // the next line must do it, or the copy would stay behind.
    const prepared = (this.prepared = { ...copy, entries, relativePaths });
    if (this.isClosed) await this.release();
    this.check();
    return prepared;
  }

  private input(entries: Record<string, string>, assets: PreparedTemplateAsset[]): SubmissionInput {
    const { title, description, snapshot } = this.options;
    const sourceBundleId = snapshot.main.meta.bundleId;
    const input = { title, description, consent: true, sourceBundleId, entries, assets } as const;
    // A Blob counts UTF-8 bytes, whereas the length of a string would count a Chinese character as
    // 1 instead of 3.
    if (new Blob([JSON.stringify(input)]).size > MAX_INPUT_BYTES)
      throw new TemplateSubmissionError('structureTooLarge');
    return input;
  }

  private async deliver(id: string, taskId: string, asset: PreparedTemplateAsset): Promise<void> {
    const upload = this.uploads.get(asset.sha256) ?? { attempts: 0, sentBytes: 0 };
    // Stored before the first request, so the state survives if that fails.
    this.uploads.set(asset.sha256, upload);
    if (upload.isComplete) return;
    this.check();
    if (upload.token) return this.confirmKeptToken(id, upload, upload.token);

    const { exists, uploadUrl, uploadToken } = await api.sign(id, asset.sha256);
    this.check();
    // An upload that broke off, say after 4 of 10 bytes, starts again from zero.
    upload.sentBytes = 0;
    if (exists) {
      upload.isComplete = true;
      return this.publish({ reused: this.progress.reused + 1, reusedBytes: this.progress.reusedBytes + asset.size });
    }
    if (!uploadUrl || !uploadToken) throw new TemplateSubmissionError('invalidSign');
    await this.send(taskId, asset, upload, uploadUrl);
    // Kept before confirming, so that if only the confirmation fails, the next run doesn't send
    // the file again.
    upload.token = uploadToken;
    return this.confirm(id, upload, uploadToken);
  }

  private async send(taskId: string, { sha256, size }: PreparedTemplateAsset, upload: Upload, uploadUrl: string) {
    const { bridge } = this.options;
    const attempt = ++upload.attempts;
    this.publish({ phase: 'uploading' });
    // Subscribes before the upload starts, so its first events aren't missed.
    const unsubscribe = bridge.onUploadProgress((event) => {
      const { completedBytes: sent } = event;
      const isOwn = event.taskId === taskId && event.sha256 === sha256 && event.attempt === attempt;
      // Drops events of other files and earlier attempts, and counts that go backwards or past the
      // size, such as 6 after 8 or 11 of 10.
      if (!isOwn || event.totalBytes !== size || !Number.isInteger(sent) || sent < upload.sentBytes || sent > size)
        return;
      upload.sentBytes = sent;
      this.publish({});
    });
    await bridge.upload({ taskId, sha256, uploadUrl }).finally(unsubscribe);
    this.check();
    // The last event may not have reached the full size. The new count is shown when `confirm`
    // publishes next.
    upload.sentBytes = size;
  }

  private async confirm(id: string, upload: Upload, token: string): Promise<void> {
    this.publish({ phase: 'verifying' });
    await api.complete(id, token);
    this.check();
    upload.isComplete = true;
    this.publish({ uploaded: this.progress.uploaded + 1 });
  }

  /** Confirms an upload with an earlier run's token. If it has expired, the next run uploads the file again. */
  private async confirmKeptToken(id: string, upload: Upload, token: string): Promise<void> {
    try {
      await this.confirm(id, upload, token);
    } catch (error) {
      // After other errors the token is kept, so the next run only confirms again.
      if (error instanceof TemplateApiError && error.code === 'TEMPLATE_UPLOAD_EXPIRED') {
        Object.assign(upload, { token: undefined, sentBytes: 0 });
        this.publish({});
      }
      // Thrown even when the token has expired: this run ends, and the next one finds no token and
      // signs anew.
      throw error;
    }
  }
}

/** Returns one asset for each distinct content. Throws if a wanted file is missing or invalid. */
function distinctAssets(assets: PreparedTemplateAsset[], wantedPaths: string[]): PreparedTemplateAsset[] {
  // Fewer paths than files means that a path occurs twice.
  const paths = new Set(assets.map(({ relativePath }) => relativePath));
  if (
    assets.length !== wantedPaths.length ||
    paths.size !== assets.length ||
    !wantedPaths.every((path) => paths.has(path))
  ) {
    throw new TemplateSubmissionError('missingAssets');
  }
  // Of files with the same digest the last one stays, in the place of the first: a.png, twin.png
  // and known.png give twin.png and known.png.
  const byDigest = new Map(assets.map((asset) => [asset.sha256, asset]));
  for (const { sha256, size, contentType } of assets) {
    const twin = byDigest.get(sha256)!;
    const isSound = /^[0-9a-f]{64}$/.test(sha256) && Number.isInteger(size) && size > 0 && size <= MAX_ASSET_BYTES;
    // Comparing each file with the one that is kept makes all files of a digest agree in size and
    // type.
    if (!isSound || twin.size !== size || twin.contentType !== contentType) {
      throw new TemplateSubmissionError('invalidAsset');
    }
  }
  return [...byDigest.values()];
}
