/*
 * Turns a crash into a JSON file in the queue folder and then tries to get it to the backend; the
 * file stays until an upload settles it. Ordinary reports go through reportCrash, which writes,
 * uploads and deletes in that order. Failures of the process itself are written synchronously and
 * left for flushCrashQueue, which initCrashReporting starts. Both ways build the report with
 * buildReport, which adds the held token's user, the machine's facts and the last page context.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import os from 'node:os';
import { join } from 'node:path';
import type { HardwareProfile } from '../bridge/records.ts';
import { isRecord, messageOf } from '../unknownValues.ts';

const QUEUE_DIR_NAME = 'crash-reports';
/**
 * Applied only while the queue is flushed, so the folder can hold more than this in between.
 */
export const MAX_QUEUED_REPORTS = 50;
/**
 * An upload that takes longer is aborted, which counts as a failed one: the report stays queued.
 */
const UPLOAD_TIMEOUT_MS = 15_000;

export interface CrashInput {
  kind: string;
  reason?: string;
  exitCode?: number;
  message?: string;
  stack?: string;
  occurredAt?: number;
  detail?: Record<string, unknown>;
}

/**
 * Texts and the time are required here because buildReport fills them in. The exit code and the
 * hardware numbers stay optional, so that an unknown value is absent instead of looking like a
 * real 0.
 */
export interface CrashReport extends Required<Omit<CrashInput, 'exitCode'>> {
  reportId: string;
  exitCode?: number;
  userLabel: string;
  appVersion: string;
  platform: string;
  osRelease: string;
  cpuModel: string;
  gpuModel: string;
  hasDedicatedGpu?: boolean;
  vramMb?: number;
  totalRamGb?: number;
}

/** What a report needs to know of the rest of the application. */
export interface CrashSurroundings {
  userDataFolder: string;
  apiBase: string;
  appVersion: string;
  isPackaged: boolean;
  engineVersion(): string;
  gpuFeatureStatus(): Record<string, string>;
  heldToken(): { jwt: string; vtsUserId: string; nickname?: string } | null;
  /**
   * The promise is for reports that can wait. The synchronous getter serves the path after an
   * uncaught failure, where nothing may be awaited.
   */
  hardware: {
    getHardwareProfile(): Promise<HardwareProfile>;
    getCachedHardwareProfileSync(): HardwareProfile | null;
  };
}

/** Writes each report to a folder, and uploads it at once or at a later start. */
export class CrashReporting {
  readonly folder: string;
  readonly #around: CrashSurroundings;
  /**
   * Replaced as a whole by keepPageContext, never merged, and put into each report built
   * afterwards.
   */
  #pageContext: Record<string, unknown> = {};
  /**
   * Keeps two flushes from walking the folder together and sending the same file twice.
   */
  #isFlushing = false;

  constructor(around: CrashSurroundings) {
    this.#around = around;
    this.folder = join(around.userDataFolder, QUEUE_DIR_NAME);
  }

  /**
   * Reports uncaught failures, and sends what earlier runs left behind. An unhandled rejection is only reported: the
   * author can go on. After an uncaught exception the process ends, once the pages have written their last edits.
   */
  initCrashReporting(lastSaves: () => Promise<unknown>): void {
    // Writes the report and hands back an Error for the caller to log or rethrow. Anything else
    // that was thrown is wrapped: a thrown "x" gives the reason "Error" and the message "x".
    const write = (kind: string, thrown: unknown) => {
      const error = thrown instanceof Error ? thrown : new Error(String(thrown));
      this.#writeAtOnce({ kind, reason: error.name, message: error.message, stack: error.stack });
      return error;
    };
    let isEnding = false;
    const onException = (thrown: unknown) => {
      const error = write('main-uncaught-exception', thrown);
      // A further exception while the pages still save gets its own report, but must not start a
      // second ending.
      if (isEnding) return;
      isEnding = true;
      const end = () => {
        // Without this hook, the error ends the process as usual.
        process.off('uncaughtException', onException);
        // The throw has to happen outside the promise callback. Thrown inside it, the error would
        // become a rejection, which the listener below only logs, and the process would go on.
        setImmediate(() => {
          throw error;
        });
      };
      // The process ends whether the saves succeed or fail, but only once this promise has
      // settled.
      lastSaves().then(end, end);
    };
    process.on('uncaughtException', onException).on('unhandledRejection', (reason) => {
      console.error('[main] 未处理的异步失败:', write('main-unhandled-rejection', reason));
    });
    void this.flushCrashQueue();
  }

  /** Saves and uploads a report. Never throws, since the caller has a crash to deal with already. */
  async reportCrash(input: CrashInput): Promise<void> {
    try {
      const { hardware } = this.#around;
      // A failed probe must not cost the report, so it falls back to the cached profile, which may
      // be null.
      const profile = await hardware.getHardwareProfile().catch(() => hardware.getCachedHardwareProfileSync());
      const report = this.buildReport(input, profile);
      console.warn(`[crashReporting] 捕获崩溃 kind=${report.kind} reason=${report.reason}`);
      await mkdir(this.folder, { recursive: true });
      const file = join(this.folder, `${report.reportId}.json`);
      // The file is written before the upload starts. If the process dies or the network fails in
      // between, a later flush still finds the report.
      await writeFile(file, JSON.stringify(report));
      if (await this.#uploadOne(report)) await rm(file, { force: true });
    } catch (error) {
      console.error('[crashReporting] 记录崩溃日志失败:', error);
    }
  }

  /** Takes a report from a page. Returns at once, before anything is written. */
  acceptPageReport(input: unknown): boolean {
    // Only the fields picked below are taken over. An exitCode from a page is dropped, so { kind:
    // "renderer-error", exitCode: 1 } is accepted but stored without the code.
    if (!isRecord(input) || typeof input.kind !== 'string' || !input.kind) return false;
    // Values of a wrong type become undefined, for which buildReport puts in its defaults.
    const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
    void this.reportCrash({
      kind: input.kind,
      reason: text(input.reason),
      message: text(input.message),
      stack: text(input.stack),
      occurredAt: typeof input.occurredAt === 'number' ? input.occurredAt : undefined,
      detail: isRecord(input.detail) ? input.detail : undefined,
    });
    return true;
  }

  /** Keeps what the page shows, for a later report: a page that has crashed can't be asked. */
  keepPageContext(context: unknown): void {
    // Anything but a record is ignored, and the earlier context stays.
    if (isRecord(context)) this.#pageContext = context;
  }

  /**
   * Sends the queued files one after another and deletes those that are settled. A call during a
   * running flush returns at once, without waiting for it.
   */
  async flushCrashQueue(): Promise<void> {
    if (this.#isFlushing) return;
    this.#isFlushing = true;
    try {
      // A folder that can't be read, such as one not yet made, counts as an empty queue.
      const names = (await readdir(this.folder).catch(() => [])).filter((name) => name.endsWith('.json'));
      // With 56 files, surplus is 6: the first 6 in the listing are deleted. With 20 files the
      // difference is negative and becomes 0.
      const surplus = Math.max(0, names.length - MAX_QUEUED_REPORTS);
      for (const [index, name] of names.entries()) {
        const file = join(this.folder, name);
        // The order of the two conditions matters: a surplus file is deleted without being read or
        // uploaded.
        if (index < surplus || (await this.#isSettled(file))) await rm(file, { force: true });
      }
    } catch (error) {
      console.warn('[crashReporting] 清理崩溃日志队列失败:', error);
    } finally {
      this.#isFlushing = false;
    }
  }

  /**
   * True means that the file has no further use, because it was taken, refused or is unreadable.
   */
  async #isSettled(file: string): Promise<boolean> {
    let report: CrashReport;
    try {
      report = JSON.parse(await readFile(file, 'utf8')) as CrashReport;
    } catch {
      // A file that was cut off while it was written can't be sent.
      return true;
    }
    return this.#uploadOne(report);
  }

  /**
   * Defaults replace only absent values, so an exit code or a time of 0 is kept. A token without a
   * nickname gives a label such as "(7)". Within detail the input is spread first, so a page can
   * add keys but can't override the machine's facts below it.
   */
  buildReport(input: CrashInput, hardware: HardwareProfile | null): CrashReport {
    const around = this.#around;
    const token = around.heldToken();
    const cpus = os.cpus();
    return {
      reportId: randomUUID(),
      kind: input.kind,
      reason: input.reason ?? '',
      ...(typeof input.exitCode === 'number' ? { exitCode: input.exitCode } : {}),
      message: input.message ?? '',
      stack: input.stack ?? '',
      occurredAt: input.occurredAt ?? Date.now(),
      userLabel: token ? `${token.nickname ?? ''}(${token.vtsUserId})` : '',
      appVersion: around.appVersion,
      platform: process.platform,
      osRelease: os.release(),
      cpuModel: cpus[0]?.model ?? '',
      gpuModel: hardware?.gpuModel ?? '',
      ...(hardware && {
        hasDedicatedGpu: hardware.hasDedicatedGpu,
        vramMb: hardware.vramMb,
        totalRamGb: hardware.totalRamGb,
      }),
      detail: {
        ...input.detail,
        arch: process.arch,
        cpuCores: cpus.length,
        totalMemBytes: os.totalmem(),
        runtimeVersion: process.versions.node,
        engineVersion: around.engineVersion(),
        scriptEngineVersion: process.versions.v8,
        isPackaged: around.isPackaged,
        hostname: os.hostname(),
        gpuFeatureStatus: around.gpuFeatureStatus(),
        gpuTier: hardware?.tier ?? 'unknown',
        renderer: this.#pageContext,
      },
    };
  }

  /** Uploads a report. Returns true if the backend has taken it, or refuses it for good. */
  async #uploadOne(report: CrashReport): Promise<boolean> {
    // The token held now, not the one from the time of the crash. A report queued while nobody was
    // signed in can go out with a later user's token, while its userLabel stays empty.
    const token = this.#around.heldToken();
    try {
      const answer = await fetch(`${this.#around.apiBase}/api/telemetry/crash`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token.jwt}` }) },
        body: JSON.stringify(report),
        signal: AbortSignal.timeout(UPLOAD_TIMEOUT_MS),
      });
      // Only the status counts. Cancelling the unread body lets go of the connection.
      await answer.body?.cancel();
      // 413 is refused for good and gives true. 429 and 503 are passing states and give false, so
      // the file waits for another flush.
      const isRefused = answer.status >= 400 && answer.status < 500 && answer.status !== 429;
      if (isRefused) console.warn(`[crashReporting] 崩溃日志被服务端拒绝（HTTP ${answer.status}），丢弃该条`);
      return answer.ok || isRefused;
    } catch (error) {
      console.warn('[crashReporting] 上报失败，留待下次启动重传:', messageOf(error));
      return false;
    }
  }

  /**
   * Uses synchronous calls throughout, so the file is complete when this returns, even if the
   * process ends right after. It doesn't upload; a later flush does. An error is only logged,
   * since throwing inside the exception handler would hide the first failure.
   */
  #writeAtOnce(input: CrashInput): void {
    try {
      const report = this.buildReport(input, this.#around.hardware.getCachedHardwareProfileSync());
      mkdirSync(this.folder, { recursive: true });
      writeFileSync(join(this.folder, `${report.reportId}.json`), JSON.stringify(report));
    } catch (error) {
      console.error('[crashReporting] 致命异常落盘失败:', error);
    }
  }
}
