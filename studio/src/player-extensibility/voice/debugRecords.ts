// Stores spoken answers in the project's folder, with the request to the model and its answer.
import type { IntentCandidate, OptionIntentHints } from '#core';
import type { PloqSnapshot } from '#schema';
import { blobToBase64 } from '#studio/platform/base64.ts';
import { translate } from '#studio/i18n/language.tsx';
import { parseJson } from '#studio/platform/parseJson.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { twoDigits } from '#studio/state/media/formatMedia.ts';

const AUDIO_FOLDER = 'temp_audio';
const ANALYSIS_FOLDER = `${AUDIO_FOLDER}/analysis`;
const ANALYSIS_ENDING = '.analysis.json';
const NAMELESS = '语音录制';

export type VoiceRecordStatus = 'success' | 'failed' | 'timeout' | 'credits_exceeded';

interface VoiceRecordSource {
  type: 'test_bench' | 'simulator';
  title?: string;
  /** Counted from 0. */
  chapterIndex?: number;
  chapterTitle?: string;
  nodeId?: string;
  nodeTitle?: string;
}

interface VoiceRecordContext {
  modelKey?: string;
  feature?: string;
  prompt?: string;
  variables?: Record<string, unknown>;
  candidates?: (IntentCandidate & { intentHints?: OptionIntentHints })[];
  systemPrompt?: unknown;
  userPromptText?: unknown;
  messages?: unknown;
}

interface VoiceRecordResult {
  status?: VoiceRecordStatus;
  transcription?: string;
  matchedOptionId?: string | null;
  matchedOptionText?: string;
  confidence?: number;
  reason?: string;
  hallucinated?: boolean;
  errorMessage?: string;
  rawResponse?: unknown;
}

export interface VoiceDebugRecord {
  projectRoot: string | null;
  recording: Blob | null;
  format?: string;
  durationMs?: number;
  ossUrl?: string;
  latencyMs?: number;
  source: VoiceRecordSource;
  aiContext?: VoiceRecordContext;
  aiResult?: VoiceRecordResult;
}

/** Turns a text into a part of a file name, which may be empty. */
export function sanitizeFileNameText(text: string, maxLen = 16): string {
  const safe = text
    .trim()
    .replace(/[\\/:*?"<>|\r\n\t]/g, '')
    .replace(/\s+/g, '_')
    .replace(/^_+|_+$/g, '')
    .slice(0, maxLen);
  // The cut may leave half a surrogate pair, which isn't a valid character.
  return safe.replace(/[\uD800-\uDBFF]$/, '');
}

const slashes = (path: string) => path.replaceAll('\\', '/');

function timeStamp(now: Date): string {
  const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(twoDigits).join('');
  return `${day}_${[now.getHours(), now.getMinutes(), now.getSeconds()].map(twoDigits).join('')}`;
}

/** Removes an address's signature, with which anybody could load the recording. */
const withoutSignature = (url: string | undefined) => url?.replace(/[?#].*$/, '');

const matchedTextOf = ({ aiContext, aiResult }: VoiceDebugRecord) =>
  aiResult?.matchedOptionText ?? aiContext?.candidates?.find(({ id }) => id === aiResult?.matchedOptionId)?.text;

const titleOf = ({ type }: VoiceDebugRecord['source']) =>
  type === 'test_bench'
    ? translate('inspector.intent.trial_record', '交互节点语音组件测试')
    : translate('inspector.intent.play_record', '试玩交互');

function describe(record: VoiceDebugRecord, recording: Blob, baseName: string, now: Date) {
  const { source, format = 'webm', durationMs, ossUrl, latencyMs = 0, aiContext = {}, aiResult = {} } = record;
  const { candidates = [] } = aiContext;
  const { matchedOptionId = null, confidence = 0 } = aiResult;
  const fileName = `${baseName}.${format}`;
  return {
    schemaVersion: 1,
    id: `voice_${now.getTime()}_${Math.random().toString(36).slice(2, 6)}`,
    createdAt: now.toISOString(),
    source: { ...source, title: source.title || titleOf(source) },
    audio: {
      fileName,
      relPath: `${AUDIO_FOLDER}/${fileName}`,
      mimeType: recording.type || `audio/${format}`,
      format,
      sizeBytes: recording.size,
      durationMs,
      ossUrl: withoutSignature(ossUrl),
    },
    aiContext: {
      ...aiContext,
      modelKey: aiContext.modelKey || 'qwen3.8-omni-flash',
      feature: aiContext.feature || 'player-voice-intent',
      prompt: aiContext.prompt ?? '',
      variables: aiContext.variables ?? {},
      candidates,
    },
    aiResult: {
      ...aiResult,
      status: aiResult.status ?? (matchedOptionId ? 'success' : 'failed'),
      transcription: aiResult.transcription ?? '',
      matchedOptionId,
      matchedOptionText: matchedTextOf(record),
      confidence: Number.isFinite(confidence) ? confidence : 0,
      candidateScores: candidates.map(({ id, text }) => ({ id, text, matched: id === matchedOptionId })),
      latencyMs,
    },
  };
}

export type VoiceAnalysisRecord = ReturnType<typeof describe>;

const oneAfterAnother = createQueues();

/** Stores a recording with its analysis, and gives both paths in the project. Null if that fails. */
export function saveVoiceDebugRecord(
  record: VoiceDebugRecord,
): Promise<{ audioRelPath: string; metaRelPath: string } | null> {
  const { projectRoot, recording, source } = record;
  const bridge = globalThis.vantoroDesktop?.project;
  if (!projectRoot || !recording?.size || !bridge) return Promise.resolve(null);

  const texts = [record.aiResult?.transcription, matchedTextOf(record), source.nodeTitle, source.title];
  const spoken = sanitizeFileNameText(texts.find((text) => text?.trim()) ?? '') || NAMELESS;
  const save = async () => {
    const now = new Date();
    const root = slashes(projectRoot).replace(/\/+$/, '');
    const analysisPath = (baseName: string) => `${ANALYSIS_FOLDER}/${baseName}${ANALYSIS_ENDING}`;
    const wanted = `${spoken}_${timeStamp(now)}`;
    let baseName = wanted;
    for (let count = 2; (await bridge.readTextFileIfExists(`${root}/${analysisPath(baseName)}`)) !== null; count += 1) {
      baseName = `${wanted}_${count}`;
    }
    const analysis = describe(record, recording, baseName, now);
    const metaRelPath = analysisPath(baseName);
    await bridge.writeBinaryFile(`${root}/${analysis.audio.relPath}`, await blobToBase64(recording));
    await bridge.writeTextFile(`${root}/${metaRelPath}`, JSON.stringify(analysis, null, 2));
    return { audioRelPath: analysis.audio.relPath, metaRelPath };
  };
  // Records are saved one after another, so that two never take the same name.
  return oneAfterAnother(projectRoot, save).catch((error: unknown) => {
    console.warn('语音调试记录未保存', error);
    return null;
  });
}

export function isVoiceDebugAsset(relativePath: string): boolean {
  const path = `/${slashes(relativePath)}`;
  return path.includes(`/${AUDIO_FOLDER}/`) || path.endsWith(ANALYSIS_ENDING);
}

/** Reads the analysis of a recording. `relativePath` may also name the analysis file itself. */
export async function readVoiceAnalysis(
  projectRoot: string | null,
  relativePath: string,
): Promise<VoiceAnalysisRecord | null> {
  const bridge = globalThis.vantoroDesktop?.project;
  const path = slashes(relativePath);
  if (!projectRoot || !path || !bridge || path.split('/').includes('..')) return null;
  const root = slashes(projectRoot).replace(/\/+$/, '');
  const read = (candidate: string) => bridge.readTextFileIfExists(`${root}/${candidate}`);

  if (path.endsWith(ANALYSIS_ENDING)) {
    const text = await read(path);
    if (text !== null) return parse(text);
  }
  const withoutExtension = path.replace(/\.[^./]*$/, '');
  const name = withoutExtension.slice(withoutExtension.lastIndexOf('/') + 1);
  for (const place of [`${ANALYSIS_FOLDER}/${name}`, `${AUDIO_FOLDER}/${name}`, withoutExtension]) {
    const found = parse(await read(place + ANALYSIS_ENDING));
    if (found) return found;
  }
  return null;
}

const parse = (text: string | null) => (parseJson(text) ?? null) as VoiceAnalysisRecord | null;

/** Replaces the keys of variables and props by the names that the author knows. */
export function resolveHumanReadableVariables(
  variables: Readonly<Record<string, unknown>> | null | undefined,
  snapshot: PloqSnapshot | null | undefined,
): Record<string, unknown> {
  const { importantInfo = [], props = [] } = snapshot?.variables ?? {};
  const names = new Map([
    ...props.map(({ id, name }) => [id, name || id] as const),
    ...importantInfo.map(({ name, displayName }) => [name, displayName || name] as const),
  ]);
  return Object.fromEntries(Object.entries(variables ?? {}).map(([key, value]) => [names.get(key) ?? key, value]));
}
