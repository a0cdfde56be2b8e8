import type { TemplateDownloadProgress } from '../bridge/templateRecords.ts';
import { messageOf } from '../unknownValues.ts';

export type OnProgress = (progress: TemplateDownloadProgress) => void;

/** Counts the bytes of one download or localization, and tells its page. */
export class ProgressReport {
  totalBytes = 0;
  private completedBytes = 0;

  constructor(
    private readonly send: OnProgress,
    private readonly templateId: string,
    private readonly requestId: string | undefined,
  ) {}

  emit(phase: TemplateDownloadProgress['phase'], asset?: Partial<TemplateDownloadProgress>): void {
    const { templateId, requestId, completedBytes, totalBytes } = this;
    this.send({ templateId, phase, completedBytes, totalBytes, ...(requestId && { requestId }), ...asset });
  }

  /** Reports one file from its first byte to its end or failure. */
  async follow(path: string, size: number, fetch: (onBytes: (count: number) => void) => Promise<void>): Promise<void> {
    const asset = { assetPath: path, assetTotalBytes: size, assetCompletedBytes: 0 };
    const onBytes = (count: number) => {
      asset.assetCompletedBytes += count;
      this.completedBytes += count;
      this.emit('assets', { ...asset, assetState: 'downloading' });
    };
    onBytes(0);
    try {
      await fetch(onBytes);
    } catch (error) {
      this.emit('assets', { ...asset, assetState: 'error', assetError: messageOf(error) });
      throw error;
    }
    this.done(path, size, asset.assetCompletedBytes);
  }

  /** Reports a file as complete, and adds the bytes that weren't `counted` before. */
  done(path: string, size: number, counted = 0): void {
    this.completedBytes += size - counted;
    this.emit('assets', { assetPath: path, assetTotalBytes: size, assetCompletedBytes: size, assetState: 'done' });
  }
}
