import { diceSimilarity, hasKeyword, hasNegationConflict, isNegatedAtMatch, normalizeUtterance } from './text.ts';
import { adoptForms } from './words.ts';

/** The author's hints for recognising an option in what a viewer says. */
export interface OptionIntentHints {
  keywords?: readonly string[];
  utterances?: readonly string[];
}

/** By option id. */
export type OptionIntents = Record<string, OptionIntentHints>;

export interface IntentCandidate {
  id: string;
  text?: string;
}

export type IntentMatchVia = 'exact' | 'keyword' | 'utterance' | 'optionText' | 'none';

export interface IntentMatchDetail {
  optionId: string;
  optionText: string;
  /** From 0 to 1. */
  score: number;
  via: IntentMatchVia;
  /** Explains the score to the author. */
  reason: string;
}

export interface IntentMatchInput {
  text: string;
  candidates: readonly IntentCandidate[];
  hints: Readonly<OptionIntents>;
}

export interface IntentMatch {
  optionId: string | null;
  confidence: number;
  /** The second-best score. */
  runnerUp: number;
  via: IntentMatchVia;
  /** Best first. */
  details: IntentMatchDetail[];
}

/** Scores a sentence by its best keyword. Of equally good ones, the first counts. */
export function keywordScore(sentence: string, keywords: readonly string[]): { score: number; matchedKw: string } {
  let best = { score: 0, matchedKw: '' };
  for (const keyword of keywords) {
    const word = normalizeUtterance(keyword);
    if (!word) continue;
    if (normalizeUtterance(sentence) === word) return { score: 1, matchedKw: keyword };
    if (!hasKeyword(sentence, keyword) || isNegatedAtMatch(sentence, keyword)) continue;
    const score = Math.min(0.95, (65 + 10 * word.length) / 100);
    if (score > best.score) best = { score, matchedKw: keyword };
  }
  return best;
}

type Verdict = Pick<IntentMatchDetail, 'score' | 'via' | 'reason'>;

const percent = (share: number) => `${Math.round(share * 100)}%`;

/** Likeness to an option's text counts less than likeness to the author's examples. */
const WORDING_WEIGHT = 0.9;

/** Yields a score for each way in which a sentence may match an option. Of equal scores, the first counts. */
function* judge(sentence: string, wording: string, { keywords = [], utterances = [] }: OptionIntentHints) {
  const normalized = normalizeUtterance(sentence);
  if (normalizeUtterance(wording) === normalized) {
    yield { score: 1, via: 'exact', reason: `完全匹配选项文案「${wording}」` } satisfies Verdict;
  }
  const { score, matchedKw } = keywordScore(sentence, keywords);
  yield { score, via: score === 1 ? 'exact' : 'keyword', reason: `命中关键词「${matchedKw}」` } satisfies Verdict;

  for (const utterance of utterances) {
    const similarity = diceSimilarity(sentence, utterance);
    yield (
      similarity === 1 && normalizeUtterance(utterance) === normalized
        ? { score: 1, via: 'exact', reason: `精准命中示例说法「${utterance}」` }
        : { score: similarity, via: 'utterance', reason: `匹配示例说法「${utterance}」(${percent(similarity)})` }
    ) satisfies Verdict;
  }
  const likeness = WORDING_WEIGHT * diceSimilarity(sentence, wording);
  const reason = `与选项「${wording}」文案相似度 ${percent(likeness)}`;
  yield { score: likeness, via: 'optionText', reason } satisfies Verdict;
}

function scoreCandidate(sentence: string, { id, text = '' }: IntentCandidate, hints: OptionIntentHints = {}) {
  let best: Verdict = { score: 0, via: 'none', reason: '未匹配' };
  for (const verdict of judge(sentence, text, hints)) {
    if (verdict.score > best.score) best = verdict;
    if (best.score === 1) break;
  }
  if (best.score === 0 && hasNegationConflict(sentence, text)) {
    best = { ...best, reason: '否定词极性冲突（肯定/否定对立）' };
  }
  return { optionId: id, optionText: text || id, ...best };
}

/**
 * Finds the option that a typed or spoken sentence means, by plain rules and without the network. Words as they were
 * said come before their other forms: "news" means "new" only if no option knows it.
 */
export function matchIntentLocally(input: IntentMatchInput): IntentMatch {
  const { text, candidates, hints } = input;
  const known = candidates.flatMap(({ id, text: wording = '' }) => [
    wording,
    ...(hints[id]?.keywords ?? []),
    ...(hints[id]?.utterances ?? []),
  ]);
  const [asSaid, adopted] = [match(input), match({ ...input, text: adoptForms(text, known) })];
  return adopted.confidence > asSaid.confidence ? adopted : asSaid;
}

function match({ text, candidates, hints }: IntentMatchInput): IntentMatch {
  const details = normalizeUtterance(text)
    ? candidates
        .map((candidate): IntentMatchDetail => scoreCandidate(text, candidate, hints[candidate.id]))
        .toSorted((a, b) => b.score - a.score)
    : [];
  const [best, second] = details;
  if (!best?.score) return { optionId: null, confidence: 0, runnerUp: 0, via: 'none', details };
  return { optionId: best.optionId, confidence: best.score, runnerUp: second?.score ?? 0, via: best.via, details };
}
