/** Reads the analysis of a voice recording. It may hold any JSON, so the type of each value is checked. */
import { isPlainObject } from '#schema';
import { translate, type TranslateFn } from '#studio/i18n/language.tsx';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { staysInProject } from '#studio/state/files/projectPaths.ts';

/**
 * Anchored to the end, so the same words in the middle of a path are left alone.
 */
const ANALYSIS_ENDING = /\.analysis\.json$/;
const DEFAULT_SYSTEM_PROMPT =
  '你是互动游戏意图匹配器。任务：转写玩家语音，并在可选分支中选出【最契合意图的分支】并打分（0~1）。';

/**
 * Turns whatever isn't a plain object into an empty one. Nested values can then be read without a
 * check at each level, since a missing parent just gives undefined fields.
 */
const fields = (value: unknown): Record<string, unknown> => (isPlainObject(value) ? value : {});
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
/**
 * Numbers count as text, so an id of 0 becomes "0" and is kept. Null, booleans and objects become
 * an empty string, which the || at the callers replaces with a default.
 */
const text = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? String(value) : '');
/**
 * Numeric strings aren't converted: "12" gives 0.
 */
const number = (value: unknown): number => (typeof value === 'number' ? value : 0);

/**
 * Backslashes are changed first, because the folder is matched with forward slashes. For example,
 * voice\analysis\a.analysis.json becomes voice/a.webm. A path without the analysis ending is taken
 * to be the recording itself.
 */
function recordingPathOf(relativePath: string): string {
  const path = relativePath.replaceAll('\\', '/');
  return ANALYSIS_ENDING.test(path) ? path.replace(ANALYSIS_ENDING, '.webm').replaceAll('/analysis/', '/') : path;
}

/**
 * Derived from the reader, so a field added to one of the helpers appears in the type by itself.
 */
export type VoiceFacts = ReturnType<typeof readVoiceFacts>;

/** `relativePath` is the previewed file: the analysis or its recording. */
export function readVoiceFacts(record: unknown, relativePath: string, t: TranslateFn = translate) {
  // A null or malformed record gives undefined sections here. The helpers still return all their
  // fields, filled with defaults.
  const { source, audio, aiContext, aiResult } = fields(record);
  return {
    ...audioFacts(fields(audio), relativePath),
    ...sourceFacts(fields(source), t),
    ...requestFacts(fields(aiContext)),
    ...resultFacts(fields(aiResult)),
    json: record ? JSON.stringify(record, null, 2) : '',
  };
}

function audioFacts(audio: Record<string, unknown>, relativePath: string) {
  // The recorded path comes from the JSON, so it is used only if it stays in the project.
  // Otherwise the path is worked out from the previewed file.
  const named = text(audio.relPath);
  return {
    audioRelPath: named && staysInProject(named) ? named : recordingPathOf(relativePath),
    fileName: text(audio.fileName) || fileNameOf(relativePath).replace(ANALYSIS_ENDING, '.webm'),
    durationMs: number(audio.durationMs),
    sizeBytes: number(audio.sizeBytes),
    format: text(audio.format).toUpperCase() || 'WEBM',
  };
}

function sourceFacts(source: Record<string, unknown>, t: TranslateFn) {
  const { type, chapterTitle, chapterIndex, nodeTitle, nodeId } = source;
  // The index counts from 0, so 2 is shown as 3. Only an undefined index gives the unknown text,
  // and a chapter title takes precedence over both.
  const numbered =
    chapterIndex === undefined
      ? t('viewer.voice.no_chapter', '未知章节')
      : t('viewer.voice.chapter_number', '第 {number} 幕', { number: number(chapterIndex) + 1 });
  return {
    origin: type === 'test_bench' ? t('viewer.voice.test_bench', '测试台') : t('viewer.voice.simulator', '试玩沙箱'),
    chapter: text(chapterTitle) || numbered,
    node: text(nodeTitle) || text(nodeId) || t('viewer.voice.no_node', '交互节点'),
  };
}

function requestFacts(context: Record<string, unknown>) {
  // Mapping through fields first lets an entry that isn't an object become a candidate with empty
  // texts and lists, where reading it directly could throw.
  const candidates = list(context.candidates)
    .map(fields)
    .map((candidate) => ({
      id: text(candidate.id),
      text: text(candidate.text),
      keywords: list(fields(candidate.intentHints).keywords).map(text),
      utterances: list(fields(candidate.intentHints).utterances).map(text),
    }));
  const prompt = text(context.prompt);
  // One line per candidate, such as "a: Open the door". The lines are used only if the analysis
  // holds no user prompt text but does hold a prompt.
  const branches = candidates.map((candidate) => `${candidate.id}: ${candidate.text}`).join('\n');
  return {
    candidates,
    modelKey: text(context.modelKey),
    feature: text(context.feature) || 'player-voice-intent',
    systemPrompt: text(context.systemPrompt) || DEFAULT_SYSTEM_PROMPT,
    userMessage:
      text(context.userPromptText) ||
      (prompt ? `当前情境：${prompt}\n可选分支：\n${branches}` : '请识别玩家语音并决策分支。'),
    variables: Object.entries(fields(context.variables)).map(
      ([name, value]) => [name, typeof value === 'string' ? value : JSON.stringify(value)] as const,
    ),
  };
}

/**
 * A missing confidence stays null, which sets it apart from a real 0, while 0.876 becomes 88. The
 * matched text falls back to the id, so a match without text can still be shown.
 */
function resultFacts(result: Record<string, unknown>) {
  const response = fields(result.rawResponse);
  const usage = fields(response.usage);
  return {
    transcription: text(result.transcription),
    matchedId: text(result.matchedOptionId),
    matchedText: text(result.matchedOptionText) || text(result.matchedOptionId),
    /** In per cent. */
    confidence: result.confidence === undefined ? null : Math.round(number(result.confidence) * 100),
    reason: text(result.reason),
    rawContent: text(response.rawContent),
    promptTokens: text(usage.prompt_tokens) || '—',
    completionTokens: text(usage.completion_tokens) || '—',
    latencyMs: number(result.latencyMs),
  };
}
