/*
 * Turns the local match and the model's answer into what the author reads about a trial.
 * `resolveVerdict` picks one verdict by precedence: a sure local hit, a running request, the
 * model's answer, then the reason why the local rules were unsure. `verdictRows` and
 * `outcomeWithoutModel` take that verdict and branch on its `kind`, so it has to come first and
 * from the same results. Nothing is stored here, and failures of the model arrive as ordinary
 * results.
 */
import {
  type IntentCandidate,
  type IntentMatch,
  type IntentMatchVia,
  judgeLocalMatch,
  resolveLeadThreshold,
} from '#core';
import { translate } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import type { RemoteIntentResult } from './remoteMatching.ts';

/**
 * The prefix tells which side decided. `verdictRows` marks a winner only for the two hits, and
 * `outcomeWithoutModel` stays silent for `local-hit` and `remote-running`.
 */
export type VerdictKind =
  | 'local-hit'
  | 'local-ambiguous'
  | 'local-miss'
  | 'remote-running'
  | 'remote-hit'
  | 'remote-low'
  | 'remote-none'
  | 'remote-fail';

/** Describes for the author how the game would judge an answer. */
export interface IntentVerdict {
  kind: VerdictKind;
  title: string;
  reason: string;
  /** What the verdict is based on. */
  via: string;
  /** Certainty in whole percent. */
  percent: number;
  /**
   * Set for hits and for `remote-low`, where the model did name an option.
   */
  optionText?: string;
}

/**
 * Each pair is spread into `translate` as key and text. The `Record` type makes the compiler
 * demand a label for every way to match.
 */
const VIA_LABELS: Record<IntentMatchVia, readonly [key: string, text: string]> = {
  exact: ['inspector.verdict.exact', '完全匹配'],
  keyword: ['inspector.verdict.keyword', '关键词命中'],
  utterance: ['inspector.verdict.utterance', '示例说法'],
  optionText: ['inspector.verdict.option_text', '选项文案比对'],
  none: ['inspector.verdict.none', '未匹配'],
};

/**
 * For display only: 0.826 becomes 83. Comparisons with the threshold use the unrounded shares.
 */
const toPercent = (share: number): number => Math.round(share * 100);

export interface VerdictInput {
  /**
   * Affects only the wording and the model name shown when the answer carries no `modelKey`.
   */
  mode: 'text' | 'voice';
  options: readonly IntentCandidate[];
  /**
   * The setting as stored, of any type. `resolveLeadThreshold` turns it into a share, for example
   * 30 into 0.3.
   */
  leadMargin: unknown;
  local: IntentMatch | null;
  remote: RemoteIntentResult | null;
  isRemoteRunning: boolean;
}

/** Combines the results of the local rules and of the model into one verdict. Null if there is nothing to show. */
export function resolveVerdict(input: VerdictInput): IntentVerdict | null {
  const { mode, options, leadMargin, local, remote, isRemoteRunning } = input;
  // A running request is enough for a verdict, even before there is any result.
  if (!local && !remote && !isRemoteRunning) return null;

  const threshold = resolveLeadThreshold(leadMargin);
  const judged = local && judgeLocalMatch(local, threshold);
  const percent = toPercent(local?.confidence ?? 0);
  // An option with an empty text is shown by its id, and so is an id that isn't among the options.
  // Null gives undefined.
  const textOf = (optionId: string | null) =>
    options.find(({ id }) => id === optionId)?.text || (optionId ?? undefined);
  // Comes before the checks of the model, so a sure local answer stands whatever the model says or
  // is still doing.
  if (local && judged?.localHit) {
    return {
      kind: 'local-hit',
      title: translate('inspector.verdict.rules_hit', '本地精准命中'),
      optionText: textOf(local.optionId),
      percent,
      via: translate(...VIA_LABELS[local.via]),
      reason: translate('inspector.verdict.rules_hit_reason', '本地规则以 {percent}% 高置信度直接命中', { percent }),
    };
  }
  // Comes before the check of `remote`, so an answer passed in while a request runs is not shown
  // as the current one.
  if (isRemoteRunning) {
    const reason =
      mode === 'voice'
        ? translate('inspector.verdict.asking_voice', '正在请求 Qwen3.8-Omni-Flash 端到端解析音频并映射分支…')
        : translate(
            'inspector.verdict.asking_text',
            '本地规则未达标，正在请求阿里云百炼 Qwen3.6-Flash 进行自然语言语义理解…',
          );
    return {
      kind: 'remote-running',
      title: translate('inspector.verdict.asking', '云端语义分析中…'),
      percent,
      via: '',
      reason,
    };
  }
  // Any answer of the model, even a failure, takes precedence over the local ambiguity or miss.
  if (remote) {
    const model = remote.modelKey ?? (mode === 'voice' ? 'Qwen3.8-Omni-Flash' : 'Qwen3.7-Flash');
    return judgeRemote(remote, threshold, model, textOf(remote.optionId));
  }
  if (judged?.ambiguous) {
    const reason = translate(
      'inspector.verdict.ambiguous_reason',
      '最高分 {percent}% 与次高分 {second}% 过于接近，无法确定唯一命中',
      { percent, second: toPercent(local?.runnerUp ?? 0) },
    );
    return {
      kind: 'local-ambiguous',
      title: translate('inspector.verdict.ambiguous', '本地多分支歧义'),
      via: translate('inspector.verdict.rules', '本地算法'),
      percent,
      reason,
    };
  }
  // `local` is present here: without it, one of the earlier returns was taken. A best score of 0.2
  // against a threshold of 0.3 reads as 20% < 30%.
  const reason = translate('inspector.verdict.miss_reason', '最高得分 {percent}% < 严格度 {threshold}%', {
    percent,
    threshold: toPercent(threshold),
  });
  return {
    kind: 'local-miss',
    title: translate('inspector.verdict.miss', '未达置信阈值'),
    via: translate('inspector.verdict.rules', '本地算法'),
    percent,
    reason,
  };
}

function judgeRemote(remote: RemoteIntentResult, threshold: number, model: string, optionText?: string): IntentVerdict {
  const { failure, message, optionId, confidence, reason } = remote;
  // Has to come first: failed results also carry a null `optionId` and would otherwise read as the
  // model finding no related branch.
  if (failure) {
    // Only these two failures have titles of their own; the others share the general one below.
    const titles: Partial<Record<typeof failure, string>> = {
      credits: translate('inspector.verdict.no_credits', '积分余额不足'),
      timeout: translate('inspector.verdict.timeout', '请求超时'),
    };
    const title = titles[failure] ?? translate('inspector.verdict.failed', '云端请求失败');
    return {
      kind: 'remote-fail',
      title,
      via: translate('inspector.verdict.service', '云端接口'),
      percent: 0,
      reason: message || translate('inspector.verdict.failed_reason', '未能成功连接云端模型'),
    };
  }
  // Confidence plays no part without a choice, so the verdict shows 0 percent.
  if (optionId === null) {
    const none = reason ?? translate('inspector.verdict.unrelated_reason', '模型判定玩家输入与所有分支均不相关');
    return {
      kind: 'remote-none',
      title: translate('inspector.verdict.unrelated', '云端模型判定无相关分支'),
      via: model,
      percent: 0,
      reason: none,
    };
  }
  const percent = toPercent(confidence);
  // Reaching the threshold exactly is a hit: 0.3 passes at 0.3, and 0.25 ends up as `remote-low`
  // below.
  if (confidence >= threshold) {
    const title = translate('inspector.verdict.model_hit', '云端模型裁决命中 ({model})', { model });
    return {
      kind: 'remote-hit',
      title,
      optionText,
      percent,
      via: model,
      reason: reason ?? translate('inspector.verdict.model_hit_reason', '云端语义模型判定命中该分支'),
    };
  }
  const basis = reason ? translate('inspector.verdict.basis', '（依据: {reason}）', { reason }) : '';
  return {
    kind: 'remote-low',
    title: translate('inspector.verdict.model_low', '云端模型置信度不足'),
    optionText,
    percent,
    via: model,
    reason:
      translate('inspector.verdict.model_low_reason', '模型置信度 {percent}% < 严格度 {threshold}%', {
        percent,
        threshold: toPercent(threshold),
      }) + basis,
  };
}

/** What happens to a typed answer in works without the model. Null after a local hit, and while the model is asked. */
export function outcomeWithoutModel(
  { kind }: IntentVerdict,
  options: readonly IntentCandidate[],
  fallbackOptionId: string | undefined,
): string | null {
  // A local hit needs no model, and a running request has no outcome yet. Even a `remote-hit` goes
  // on, because a work without the model would not get that answer.
  if (kind === 'local-hit' || kind === 'remote-running') return null;
  // No fallback set and a fallback id that matches no option both lead to the second text.
  const fallback = options.find(({ id }) => id === fallbackOptionId);
  return fallback
    ? translate(
        'inspector.verdict.offline_fallback',
        '没有连接云端模型的作品（如导出的网页）会走保底分支「{option}」。',
        {
          option: fallback.text || fallback.id,
        },
      )
    : translate(
        'inspector.verdict.offline_unclear',
        '没有连接云端模型的作品（如导出的网页）会请玩家换个说法，或直接选择。',
      );
}

/** One row of the result, with the score of one branch. */
export interface VerdictRow {
  optionId: string;
  optionText: string;
  percent: number;
  reason: string;
  /**
   * Absent on rows that didn't win, and on all rows when the verdict is not a hit.
   */
  winner?: 'local' | 'remote';
}

/**
 * The rows follow the local details in their order, so without a local match there are none, even
 * after a model's hit.
 */
export function verdictRows(
  { kind, percent }: IntentVerdict,
  local: IntentMatch | null,
  remote: RemoteIntentResult | null,
): VerdictRow[] {
  return (local?.details ?? []).map(({ optionId, optionText, score, reason }): VerdictRow => {
    const row = { optionId, optionText, percent: toPercent(score), reason: translateReport(reason) };
    if (kind === 'local-hit') return optionId === local?.optionId ? { ...row, winner: 'local' } : row;
    if (kind !== 'remote-hit') return row;
    // The row keeps its local percentage, but its reason now says that the model passed it over.
    if (optionId !== remote?.optionId) {
      const scored =
        score > 0
          ? translate('inspector.verdict.scored', '本地得分 {percent}%', { percent: row.percent })
          : translate('inspector.verdict.not_scored', '本地未匹配');
      return {
        ...row,
        reason: translate('inspector.verdict.not_chosen', '{scored} · 云端模型未选择本分支', { scored }),
      };
    }
    const basis = remote.reason
      ? translate('inspector.verdict.model_basis', '云端模型依据：{reason}', { reason: remote.reason })
      : translate('inspector.verdict.model_certain', '云端语义模型以 {percent}% 高置信度判定命中', { percent });
    // The verdict's percentage is the model's confidence here and replaces the local score: a
    // local 70 becomes 80 when the model is 80% sure.
    return { ...row, percent, reason: basis, winner: 'remote' };
  });
}
