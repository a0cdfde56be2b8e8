/** Lets the backend's vision model look at chosen moments of a video. Every frame is billed. */
import { z } from 'zod';
import { API_BASE } from '#studio/auth/fetchProxy.ts';
import { decodeBase64ToBytes } from '#studio/platform/base64.ts';
import type { ProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { dispatchCreditsLocked } from '#studio/auth/top-up/creditsLocked.ts';
import { round2 } from '#studio/state/edits/endExits.ts';
import { suffixOf } from '#studio/state/files/assetFiles.ts';
import { assertReadableProjectPath } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { classifyMediaKind } from './mediaKinds.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';

export const MAX_FRAMES_PER_CALL = 12;
const MIB = 1024 * 1024;
/**
 * Compared with the raw file size: 14 * 1,048,576 = 14,680,064 bytes. The error text in
 * appendVideo repeats the number 14, so change both together.
 */
const MAX_FALLBACK_VIDEO_BYTES = 14 * MIB;

/**
 * Video endings not listed here, .mp4 and .m4v, are sent as video/mp4.
 */
const MIME_BY_EXT: Record<string, string> = {
  '.webm': 'video/webm',
  '.mov': 'video/quicktime',
  '.mkv': 'video/x-matroska',
  '.avi': 'video/x-msvideo',
};

const count = z.number().catch(0);
/**
 * Each field has a fallback, so parsing an object doesn't throw on a missing or mistyped field. An
 * empty object becomes a successful answer without text and with the code VISION_UPSTREAM_ERROR;
 * askBackend and its caller therefore check more than `success`.
 */
const AnswerSchema = z.object({
  success: z.boolean().catch(true),
  code: z.string().catch('VISION_UPSTREAM_ERROR'),
  message: z.string().catch(''),
  requiredCredits: z.number().optional().catch(undefined),
  text: z.string().trim().catch(''),
  usedFallback: z.boolean().catch(false),
  modelKey: z.string().catch(''),
  usage: z.preprocess(
    (usage) => Object(usage),
    z.object({ promptTokens: count, cachedTokens: count, completionTokens: count, totalTokens: count }),
  ),
  costCredits: count,
  credits: count,
});

interface AnalysisRequest {
  path: string;
  /**
   * In seconds, in any order; duplicates are allowed.
   */
  timestamps: number[];
  quality?: 'sd' | 'hd' | 'original';
  prompt?: string;
}

/**
 * Checks the path and kind first, then fills one form with either sampled frames or the whole
 * video, and sends it. Problems with the file or the sampling thus surface before the backend is
 * asked.
 */
export async function analyzeProjectVideo(request: AnalysisRequest, context: StudioExecutionContext) {
  const path = assertReadableProjectPath(request.path);
  if (classifyMediaKind(path) !== 'video') {
    throw new StudioApiError('UNSUPPORTED_MEDIA', `不是可分析的视频文件: ${path}`);
  }
  const { quality = 'sd' } = request;
  const form = new FormData();
  const texts = { quality, modelKey: context.agentModelKey?.trim(), prompt: request.prompt?.trim() };
  // Empty or missing texts are left out of the form instead of being sent as blank fields.
  for (const [name, text] of Object.entries(texts)) if (text) form.append(name, text);

  const desktop = globalThis.vantoroDesktop?.project;
  // Rounding comes before the Set, so that near-equal moments merge and aren't billed twice: [3,
  // 3.001, 0] becomes [3, 3, 0], then [0, 3]. The comparator is needed because a plain sort
  // compares as text and puts 10 before 9.
  const times = [...new Set(request.timestamps.map(round2))].toSorted((a, b) => a - b);
  const sent = desktop
    ? await appendFrames(form, desktop.sampleVisionFrames(context.projectRoot, path, times, quality))
    : await appendVideo(form, path, context);

  const { text, usedFallback, modelKey, usage, costCredits, credits } = await askBackend(form, context.signal);
  // The schema has trimmed the text, so an answer of mere spaces fails here as well.
  if (!text) throw new StudioApiError('VISION_EMPTY', '视觉模型没有返回可用描述');
  return { text, usedFallback, modelKey, ...sent, usage, costCredits, credits };
}

/** Advice at the end of the error message. It is removed from reasons that contain it already. */
const SAMPLE_ADVICE = '，请确认时间点在视频时长内';

async function appendFrames(form: FormData, sampling: ReturnType<ProjectBridge['sampleVisionFrames']>) {
  const failed = (reason = '未抽到任何帧') =>
    new StudioApiError(
      'VISION_SAMPLE_FAILED',
      `视频点抽帧失败（${reason.replace(SAMPLE_ADVICE, '')}）${SAMPLE_ADVICE}`,
    );
  // A rejected bridge call gets the same error code as a sampling without frames. If some moments
  // fail and others succeed, the analysis goes on and returns the failures beside the frames.
  const { frames, failures, error } = await sampling.catch((cause: unknown) =>
    Promise.reject(failed(errorText(cause))),
  );
  if (frames.length === 0) throw failed(error);
  // Times and images are written from the same list, so the n-th time belongs to the n-th image.
  // The times are those the desktop reports.
  form.append('frameTimes', JSON.stringify(frames.map(({ timeSec }) => timeSec)));
  frames.forEach(({ dataUrl, timeSec }, index) => {
    // Drops the data URL's header up to the comma; what follows is the Base64 text.
    const bytes = decodeBase64ToBytes(dataUrl.slice(dataUrl.indexOf(',') + 1));
    form.append('frames', new Blob([bytes], { type: 'image/jpeg' }), `frame_${index}_${timeSec}.jpg`);
  });
  return { mode: 'frames', frames: frames.map(({ timeSec, bytes }) => ({ timeSec, bytes })), failures };
}

/** Adds the whole video to the request, for when no desktop app can extract frames. */
async function appendVideo(form: FormData, path: string, { fs }: StudioExecutionContext) {
  // A file system without this optional method gives undefined and ends in the same error as a
  // missing file.
  const bytes = await fs.readBinaryFileIfExists?.(path);
  if (!bytes) throw new StudioApiError('ASSET_NOT_FOUND', `找不到视频文件: ${path}`);
  if (bytes.length === 0) throw new StudioApiError('ASSET_NOT_FOUND', `视频文件为空: ${path}`);
  if (bytes.length > MAX_FALLBACK_VIDEO_BYTES) {
    throw new StudioApiError(
      'VIDEO_TOO_LARGE',
      `视频 ${(bytes.length / MIB).toFixed(1)}MB 超过整段直传上限 14MB：请在 Studio 桌面端点抽帧（timestamps + quality），不要整段直传`,
    );
  }
  const type = MIME_BY_EXT[suffixOf(path)] ?? 'video/mp4';
  form.append('video', new Blob([new Uint8Array(bytes)], { type }), fileNameOf(path));
  return { mode: 'video', frames: [], failures: [] };
}

async function askBackend(body: FormData, signal: AbortSignal | undefined) {
  // An abort listener doesn't fire for a signal that was aborted earlier, so this stops the
  // request before it is sent and billed.
  signal?.throwIfAborted();
  const asking = fetch(`${API_BASE}/api/creator/agent/analyze-video`, {
    method: 'POST',
    body,
    credentials: 'include',
    signal,
  });
  const response = await untilAborted(asking, signal);
  const raw: unknown = await response.json().catch(() => null);
  const answer = AnswerSchema.parse(Object(raw));
  // A body that isn't JSON leaves `raw` null and would otherwise pass as success, since the schema
  // defaults to true. A 200 with an HTML page therefore fails.
  if (response.ok && raw && answer.success) return answer;
  // Either sign is enough: the code in the answer or the HTTP status 402. The error is still
  // thrown afterwards.
  if (answer.code === 'INSUFFICIENT_CREDITS' || response.status === 402) dispatchCreditsLocked(answer.requiredCredits);
  throw new StudioApiError(answer.code, answer.message || `视频理解接口返回 ${response.status}`, raw);
}

/** Stops waiting for a call when the signal fires, since the main process doesn't stop such a call. */
function untilAborted<Result>(call: Promise<Result>, signal: AbortSignal | undefined): Promise<Result> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal?.reason);
    signal?.addEventListener('abort', abort);
    // Removing the listener keeps a long-lived signal from collecting one per call. A result that
    // arrives after the abort is ignored, as the promise is settled by then, and a late rejection
    // is still handled.
    void call.then(resolve, reject).finally(() => signal?.removeEventListener('abort', abort));
  });
}
