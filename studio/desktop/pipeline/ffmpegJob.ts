import { spawn } from 'node:child_process';
import { constants, setPriority } from 'node:os';
import type { BuildCancelToken } from './buildCancellation.ts';
import { TRANSCODE_CANCELLED } from './buildCancellation.ts';
import { endWithStudio } from './childPrograms.ts';
import { getFfmpegPath } from './ffmpegProgram.ts';
import { getNonEmptyMediaFileSize } from './mediaFiles.ts';
import { withThreadLimit } from './mediaPerformance.ts';
import { messageOf } from '../unknownValues.ts';

/** The outcome of a conversion, stored beside each cached file. */
export interface TranscodeResult {
  success: boolean;
  usedEncoder: string;
  /** Bytes. */
  outputSize: number;
  durationMs: number;
  cancelled?: boolean;
  error?: string;
  /** Width and height in pixels and length in seconds of the source, if known. */
  width?: number;
  height?: number;
  duration?: number;
}

interface Job {
  args: string[];
  outputPath: string;
  encoder: string;
  describeFailure: (status: number | null, log: string) => string;
  cancelToken?: BuildCancelToken;
  onOutput?: (part: string) => void;
}

/** Runs ffmpeg for one output file. A failure is returned in the result, never thrown. `log` is ffmpeg's output. */
export async function runJob(job: Job): Promise<{ result: TranscodeResult; log: string }> {
  const { outputPath, encoder, describeFailure, cancelToken } = job;
  const begin = Date.now();
  const ended = (outcome: Partial<TranscodeResult>): TranscodeResult => ({
    success: false,
    usedEncoder: encoder,
    outputSize: 0,
    durationMs: Date.now() - begin,
    ...outcome,
  });
  if (cancelToken?.isCancelled) {
    return { result: ended({ usedEncoder: 'none', cancelled: true, error: TRANSCODE_CANCELLED }), log: '' };
  }
  let log = '';
  try {
    const run = await runFfmpeg(withThreadLimit([...job.args, outputPath]), cancelToken, job.onOutput);
    log = run.log;
    if (cancelToken?.isCancelled) return { result: ended({ cancelled: true, error: TRANSCODE_CANCELLED }), log };
    if (run.status !== 0 || wroteNoFrame(log))
      return { result: ended({ error: describeFailure(run.status, log) }), log };
    return { result: ended({ success: true, outputSize: await getNonEmptyMediaFileSize(outputPath) }), log };
  } catch (error) {
    return { result: ended({ error: messageOf(error) }), log };
  }
}

/** For a time beyond the end of a film, ffmpeg writes a file without a frame and reports success. */
const wroteNoFrame = (log: string): boolean => /^frame=\s*0$/.test(log.match(/frame=\s*\d+/g)?.at(-1) ?? '');

/** ffmpeg's names of the formats that hold the media themselves. A playlist only names other files. */
const FORMATS = [
  'mov,matroska,avi,flv,asf,mpegts,mpeg,mpegvideo,m4v,h264,hevc,ivf,mxf,dv,nut,rm,ogg,mp3,wav,w64,flac,aac,aiff,caf,au,amr',
  'ac3,eac3,dts,ape,wv,tta,gif,apng,webp,image2,image2pipe',
  'png jpeg webp bmp gif tiff svg psd jpegxl j2k qoi'.replace(/\w+/g, '$&_pipe').replaceAll(' ', ','),
].join(',');

/**
 * Has ffmpeg refuse playlists, also those that are named like a film. Their entries could bring private files into the
 * work, or make the system sign in to a stranger's server.
 */
export const withMediaOnly = (args: string[]): string[] =>
  args.flatMap((arg) => (arg === '-i' ? ['-format_whitelist', FORMATS, arg] : [arg]));

/** Runs ffmpeg. Rejects only when the program cannot be started. */
export function runFfmpeg(
  args: string[],
  cancelToken?: BuildCancelToken,
  onOutput?: (part: string) => void,
): Promise<{ status: number | null; log: string }> {
  return new Promise((resolve, reject) => {
    const child = spawn(getFfmpegPath(), withMediaOnly(args), {
      stdio: ['ignore', 'ignore', 'pipe'],
      windowsHide: true,
    });
    endWithStudio(child);
    if (child.pid) letPagesGoFirst(child.pid);
    let log = '';
    child.stderr.setEncoding('utf8').on('data', (part: string) => {
      log = keepEnds(log + part);
      onOutput?.(part);
    });
    child.on('error', reject);
    child.on('close', (status) => {
      // ffmpeg lists all the formats here, which would fill the whole message.
      resolve({ status, log: log.replace(/Format not on whitelist.*/, 'Unsupported media format') });
    });
    cancelToken?.onCancel(() => child.kill('SIGKILL'));
  });
}

/** Lowers the priority of ffmpeg, so that pages stay smooth while it runs. */
function letPagesGoFirst(pid: number): void {
  try {
    setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL);
  } catch {
    // The process has ended already, or the system doesn't allow a lower priority.
  }
}

const LOG_LIMIT = 64 * 1024;
const LOG_END = 16 * 1024;

/** Keeps only the start of a long log, where ffmpeg describes the source, and its end, where it says why it failed. */
const keepEnds = (log: string): string =>
  log.length <= LOG_LIMIT ? log : `${log.slice(0, LOG_END)}\n${log.slice(-LOG_END)}`;

const DIAGNOSTIC =
  /error|failed|invalid|unsupported|not supported|could not|cannot|does not|no such|not found|matches no streams|unable|incorrect/i;
const PROGRESS = /^(frame=|size=|video:|audio:|conversion failed)/i;

/** The lines of ffmpeg's output that say why it failed, in one message. */
export function formatFfmpegError(label: string, code: number | null, stderr: string): string {
  const lines = stderr.split(/[\r\n]+/).flatMap((line) => line.trim() || []);
  const diagnostics = lines.filter((line) => DIAGNOSTIC.test(line));
  const chosen = diagnostics.length > 0 ? diagnostics : lines.filter((line) => !PROGRESS.test(line)).slice(-4);
  const reasons = chosen.slice(0, 6).map((line) => line.slice(0, 400));
  return `${label}失败（FFmpeg 退出码 ${code}）：${reasons.join('；') || '未提供错误详情'}`;
}
