/** What an interaction can be answered with by voice or in writing, and how the console tells who decided. */
import {
  createInitialVars,
  getUnifiedInteractionOptions,
  type IntentCandidate,
  isOptionEnabled,
  OFFICIAL_VOICE_ID,
  type OptionIntents,
  resolveLeadThreshold,
} from '#core';
import type { PloqInteraction, PloqSnapshot } from '#schema';
import type { RemoteIntentResult } from '#studio/player-extensibility/intents/remoteMatching.ts';

export interface SpokenQuestion {
  interaction: PloqInteraction;
  candidates: (IntentCandidate & { text: string })[];
  hints: OptionIntents;
  /** How sure an answer must be, as a share of 1. */
  threshold: number;
  fallbackOptionId: string | undefined;
  variables: Record<string, unknown>;
}

interface VoiceConfig {
  optionIntents?: OptionIntents;
  leadMargin?: unknown;
  fallbackOptionId?: string;
}

export function findSpokenQuestion(snapshot: PloqSnapshot, interactionId: string): SpokenQuestion | null {
  const nodes = snapshot.chapters.flatMap(({ interactions }) => interactions);
  const interaction = nodes.find(({ id }) => id === interactionId);
  if (!interaction) return null;

  const voice = snapshot.officialExtensions?.find(({ id, enabled }) => id === OFFICIAL_VOICE_ID && enabled !== false);
  const binding = voice?.bindings.find(
    ({ enabled, nodeId, viewId = 'input' }) => enabled !== false && nodeId === interactionId && viewId === 'input',
  );
  const { optionIntents = {}, leadMargin, fallbackOptionId } = (binding?.config ?? {}) as VoiceConfig;
  const variables = createInitialVars(snapshot.variables);
  return {
    interaction,
    candidates: getUnifiedInteractionOptions(interaction)
      .filter((option) => isOptionEnabled(option, variables))
      .map(({ id, text }) => ({ id, text })),
    hints: optionIntents,
    threshold: resolveLeadThreshold(leadMargin),
    fallbackOptionId,
    variables: Object.fromEntries(variables),
  };
}

export const percent = (share: number): string => `${Math.round(share * 100)}%`;

/** Typed and spoken answers are judged by different models, which the console names. */
export interface Judge {
  topic: string;
  name: string;
  requester: string;
  success: string;
  defaultModel: string;
  input: string;
}

export const TEXT_JUDGE: Judge = {
  topic: '[意图识别]',
  name: '云端模型',
  requester: '云端意图模型',
  success: '云端模型识别成功',
  defaultModel: 'qwen3.7-flash',
  input: '玩家输入',
};

export const VOICE_JUDGE: Judge = {
  topic: '[语音意图]',
  name: '全模态模型',
  requester: '全模态模型',
  success: '全模态识别成功',
  defaultModel: 'qwen3.8-omni-flash',
  input: '玩家语音',
};

export interface Verdict {
  /** The option to take; none when the model wasn't sure enough. */
  option: SpokenQuestion['candidates'][number] | null;
  level: 'info' | 'warn';
  line: string;
}

export function judgeRemoteAnswer(
  { topic, name, requester, success, defaultModel, input }: Judge,
  { candidates, threshold }: SpokenQuestion,
  { failure, message, optionId, confidence, modelKey = defaultModel, reason }: RemoteIntentResult,
): Verdict {
  const refuse = (text: string): Verdict => ({ option: null, level: 'warn', line: `${topic} ${text}` });
  if (failure) return refuse(`${requester}请求失败（原因: ${message ? `${failure}：${message}` : failure}）`);
  const basis = reason ? `，模型依据: "${reason}"` : '';
  const option = candidates.find(({ id }) => id === optionId);
  if (!option)
    return refuse(`${name} (${modelKey}) 判定${input}与所有分支均不相关${basis || '（模型未给出具体理由）'}`);

  const sureness = `模型置信度: ${percent(confidence)}`;
  const strictness = `严格度: ${percent(threshold)}`;
  if (confidence < threshold) {
    return refuse(`${name} (${modelKey}) 置信度不足（${sureness} < ${strictness}），未能命中有效分支${basis}`);
  }
  const who = `【${success}】执行方: 阿里云百炼 (${modelKey})`;
  const line = `${topic} ${who}，${sureness} (>= ${strictness})，判定命中分支: "${option.text}"${basis}`;
  return { option, level: 'info', line };
}
