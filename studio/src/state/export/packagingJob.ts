/** Runs exports as packaging jobs. A window runs only one at a time, since each job writes "build/dist". */
import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge, type PackagingProgressEvent } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';

export type ReportPackaging = (event: PackagingProgressEvent) => void;

export interface PackagingStep {
  key: string;
  labelKey: string;
}

const ANDROID_PACKAGE_CANCELLED = 'ANDROID_PACKAGE_CANCELLED';
/** The media engine and the build report a cancellation with error codes of their own. */
const CANCELLATIONS = [ANDROID_PACKAGE_CANCELLED, 'BUILD_EXPORT_CANCELLED', 'TRANSCODE_CANCELLED'];

export const isAndroidPackageCancelled = (error: unknown): boolean => CANCELLATIONS.includes(errorText(error));

export function checkAndroidPackageCancellation(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new Error(ANDROID_PACKAGE_CANCELLED);
}

export async function withPackagingJob<T>(
  target: 'android' | 'desktop',
  signal: AbortSignal | undefined,
  run: (jobId: string) => Promise<T>,
): Promise<T> {
  const bridge = getProjectBridge();
  const [begin, cancel, end] =
    target === 'android'
      ? [bridge.beginAndroidPackage, bridge.cancelAndroidPackage, bridge.endAndroidPackage]
      : [bridge.beginDesktopPackage, bridge.cancelDesktopPackage, bridge.endDesktopPackage];
  checkAndroidPackageCancellation(signal);
  const jobId = crypto.randomUUID();
  await begin(jobId).catch((cause: unknown) => {
    throw errorText(cause).includes('already exists')
      ? new Error(translate('packaging.busy', '已有导出任务正在进行，请等它结束后重试。'), { cause })
      : cause;
  });

  let cancelling: Promise<unknown> | undefined;
  const requestCancel = () => void (cancelling = Promise.allSettled([cancel(jobId)]));
  signal?.addEventListener('abort', requestCancel, { once: true });
  try {
    checkAndroidPackageCancellation(signal);
    return await run(jobId);
  } finally {
    signal?.removeEventListener('abort', requestCancel);
    // The main process must not see the job's end before its cancellation.
    await cancelling;
    await end(jobId);
  }
}

/** Lets the packager check its inputs before the conversion. Meanwhile, the progress stays at 2 percent. */
export async function prepareUnderJob(
  { report, signal }: { report: ReportPackaging; signal: AbortSignal | undefined },
  subscribe: (listener: ReportPackaging) => () => void,
  jobId: string,
  prepare: () => Promise<void>,
): Promise<void> {
  const reportWords: ReportPackaging = (event) => report({ ...event, stage: 'transcoding', percent: 2 });
  try {
    await withJobProgress(subscribe, jobId, reportWords, prepare);
  } finally {
    checkAndroidPackageCancellation(signal);
  }
}

/** Passes on the main process's reports about this job until the call has ended. */
export async function withJobProgress<T>(
  subscribe: (listener: ReportPackaging) => () => void,
  jobId: string,
  report: ReportPackaging,
  call: () => Promise<T>,
): Promise<T> {
  const unsubscribe = subscribe((event) => {
    if (event.jobId === jobId) report(event);
  });
  try {
    return await call();
  } finally {
    unsubscribe();
  }
}
