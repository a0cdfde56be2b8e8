/** The options that can be chosen by voice or in writing, and the console's texts about how an answer was judged. */
import {
  getUnifiedInteractionOptions,
  type IntentCandidate,
  isOptionEnabled,
  OFFICIAL_VOICE_ID,
  type OptionIntents,
  resolveLeadThreshold,
} from '#core';
import type { PloqInteraction, PloqSnapshot, VariableValue } from '#schema';
import { translate, type TranslateFn } from '#studio/i18n/language.tsx';
import type { RemoteIntentResult } from '#studio/player-extensibility/intents/remoteMatching.ts';

/**
 * Everything needed to judge one answer, gathered when the turn begins. Later changes to the
 * interaction on show don't alter it.
 */
export interface SpokenQuestion {
  interaction: PloqInteraction;
  /**
   * Only options that are enabled under the given variables, so neither a match nor the fallback
   * can pick a closed one.
   */
  candidates: (IntentCandidate & { text: string })[];
  hints: OptionIntents;
  /** The confidence that an answer needs, from 0 to 1. */
  threshold: number;
  /**
   * May name an option that isn't among the candidates; whoever uses it has to look it up there.
   */
  fallbackOptionId: string | undefined;
  variables: Record<string, VariableValue>;
}

interface VoiceConfig {
  optionIntents?: OptionIntents;
  leadMargin?: unknown;
  fallbackOptionId?: string;
}

/** Null if the interaction takes no spoken or typed answers. `variables` are the running story's. */
export function findSpokenQuestion(
  snapshot: PloqSnapshot,
  interactionId: string,
  variables: Record<string, VariableValue>,
): SpokenQuestion | null {
  const nodes = snapshot.chapters.flatMap(({ interactions }) => interactions);
  const interaction = nodes.find(({ id }) => id === interactionId);
  // A missing `enabled` counts as switched on, here and for the binding below. Only an explicit
  // false turns either off.
  const voice = snapshot.officialExtensions?.find(({ id, enabled }) => id === OFFICIAL_VOICE_ID && enabled !== false);
  // A binding without a `viewId` belongs to the 'input' view. If several fit, the first one is
  // used.
  const binding = voice?.bindings.find(
    ({ enabled, nodeId, viewId = 'input' }) => enabled !== false && nodeId === interactionId && viewId === 'input',
  );
  if (!interaction || !binding) return null;
  // The cast checks nothing at run time. The defaults cover a missing config, and `leadMargin`
  // stays unknown until `resolveLeadThreshold` turns it into a number.
  const { optionIntents = {}, leadMargin, fallbackOptionId } = (binding.config ?? {}) as VoiceConfig;
  return {
    interaction,
    candidates: getUnifiedInteractionOptions(interaction)
      .filter((option) => isOptionEnabled(option, new Map(Object.entries(variables))))
      .map(({ id, text }) => ({ id, text })),
    hints: optionIntents,
    threshold: resolveLeadThreshold(leadMargin),
    fallbackOptionId,
    variables,
  };
}

/**
 * For display only: 0.875 becomes "88%". Decisions compare the unrounded shares.
 */
export const percent = (share: number): string => `${Math.round(share * 100)}%`;

/** The console's texts for the model that judges typed answers, or spoken ones. */
export interface Judge {
  /**
   * Goes in front of every line, whether the answer was refused or accepted.
   */
  topic: string;
  name: string;
  requester: string;
  success: string;
  /**
   * Named in the log if the result doesn't say which model judged.
   */
  defaultModel: string;
  input: string;
}

/**
 * The texts are looked up on each call, with the translate function passed in, and so aren't fixed
 * when the module loads.
 */
export const textJudge = (t: TranslateFn): Judge => ({
  topic: t('play_log.answer_2', '[意图识别]'),
  name: t('play_log.cloud_model', '云端模型'),
  requester: t('play_log.cloud_model_2', '云端意图模型'),
  success: t('play_log.understood_cloud_model', '云端模型识别成功'),
  defaultModel: 'qwen3.7-flash',
  input: t('play_log.typed_answer', '玩家输入'),
});

export const voiceJudge = (t: TranslateFn): Judge => ({
  topic: t('play_log.speech', '[语音意图]'),
  name: t('play_log.speech_model', '全模态模型'),
  requester: t('play_log.speech_model', '全模态模型'),
  success: t('play_log.understood_speech_model', '全模态识别成功'),
  defaultModel: 'qwen3.8-omni-flash',
  input: t('play_log.spoken_answer', '玩家语音'),
});

export interface Verdict {
  /** The chosen option. Null if the request failed, no option fits, or the model isn't sure enough. */
  option: SpokenQuestion['candidates'][number] | null;
  /**
   * 'warn' goes with each refusal and 'info' with a chosen option.
   */
  level: 'info' | 'warn';
  line: string;
}

/**
 * Checks in a fixed order: a failed request, then an option that isn't on offer, then too little
 * confidence. The first that applies decides the line, and the caller turns any null option into
 * the fallback.
 */
export function judgeRemoteAnswer(
  { topic, name, requester, success, defaultModel, input }: Judge,
  { candidates, threshold }: SpokenQuestion,
  { failure, message, optionId, confidence, modelKey = defaultModel, reason }: RemoteIntentResult,
): Verdict {
  const refuse = (text: string): Verdict => ({ option: null, level: 'warn', line: `${topic} ${text}` });
  if (failure)
    return refuse(
      translate('play_log.failed', '{requester}请求失败（原因: {value}）', {
        requester,
        value: message ? `${failure}：${message}` : failure,
      }),
    );
  const basis = reason ? translate('play_log.because', '，模型依据: "{reason}"', { reason }) : '';
  // The id comes from a model, so it counts only if it is one of the candidates. A missing or
  // made-up id ends as "fits no option".
  const option = candidates.find(({ id }) => id === optionId);
  if (!option)
    return refuse(
      translate('play_log.fits_no_option', '{name} ({modelKey}) 判定{input}与所有分支均不相关{basis}', {
        name,
        modelKey,
        input,
        basis: basis || translate('play_log.no_reason', '（模型未给出具体理由）'),
      }),
    );

  const sureness = translate('play_log.confidence', '模型置信度: {value}', { value: percent(confidence) });
  const strictness = translate('play_log.needed', '严格度: {value}', { value: percent(threshold) });
  // A confidence equal to the threshold is enough. With a threshold of 0.3, 0.1 is refused and the
  // line reads 10% < 30%.
  if (confidence < threshold) {
    return refuse(
      translate(
        'play_log.not_sure_enough',
        '{name} ({modelKey}) 置信度不足（{sureness} < {strictness}），未能命中有效分支{basis}',
        { name, modelKey, sureness, strictness, basis },
      ),
    );
  }
  const who = translate('play_log.judged_by', '【{success}】执行方: 阿里云百炼 ({modelKey})', { success, modelKey });
  const line = translate(
    'play_log.chooses',
    '{topic} {who}，{sureness} (>= {strictness})，判定命中分支: "{text}"{basis}',
    { topic, who, sureness, strictness, text: option.text, basis },
  );
  return { option, level: 'info', line };
}
