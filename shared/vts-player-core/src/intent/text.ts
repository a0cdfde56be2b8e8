// Compares sentences without case, spaces and punctuation, and tells negated ones from others.

import { areLatin, findWords, saysNot, weighWords } from './words.ts';

const NEGATION_WORDS = '不要 不行 不可 不能 不准 不肯 别 不 没 非 无 莫 拒绝 否 休 未 甭'.split(' ');

const IGNORED = /[\s，。！？、；：（）【】…,.!?;:"'()[\]~-]/gu;

export function normalizeUtterance(text: string): string {
  return text.toLowerCase().replace(IGNORED, '');
}

const isNegated = (normalized: string) => NEGATION_WORDS.some((word) => normalized.includes(word));

/** Whether one of two sentences is negated and the other is not. */
export function hasNegationConflict(a: string, b: string): boolean {
  const [first, second] = [normalizeUtterance(a), normalizeUtterance(b)];
  if (first === '' || second === '') return false;
  return areLatin(a, b) ? saysNot(a) !== saysNot(b) : isNegated(first) !== isNegated(second);
}

export const hasKeyword = (text: string, keyword: string): boolean =>
  areLatin(text, keyword)
    ? findWords(text, keyword) !== undefined
    : normalizeUtterance(text).includes(normalizeUtterance(keyword));

/** A negation counts if it is within this many characters before the keyword. */
const NEGATION_REACH = 3;

/** Whether the sentence negates the keyword, as "我不想绕过去" does with "绕". */
export function isNegatedAtMatch(text: string, keyword: string): boolean {
  if (areLatin(text, keyword)) return findWords(text, keyword)?.isNegated ?? false;
  const [sentence, word] = [normalizeUtterance(text), normalizeUtterance(keyword)];
  if (!word || isNegated(word)) return false;
  const at = sentence.indexOf(word);
  return at > 0 && isNegated(sentence.slice(Math.max(0, at - NEGATION_REACH), at));
}

/** Counts the pairs of neighbouring characters, or of neighbouring words. */
function countPairs(units: string | readonly string[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (let index = 1; index < units.length; index += 1) {
    const pair = `${units[index - 1]} ${units[index]}`;
    counts.set(pair, (counts.get(pair) ?? 0) + 1);
  }
  return counts;
}

/** How strongly the difference in length lowers the score of a short sentence inside a long one. */
const CONTAINMENT_DAMPING = 0.35;
const SINGLE_CHARACTER_SIMILARITY = 0.4;

/** Scores from 0 to 1 how many pairs of neighbouring characters, or Latin words, two sentences share. */
export function diceSimilarity(a: string, b: string): number {
  const [first, second] = [normalizeUtterance(a), normalizeUtterance(b)];
  if (!first || !second) return 0;
  if (first === second) return 1;
  if (areLatin(a, b)) return wordSimilarity(...weighWords(a, b));
  if (hasNegationConflict(a, b)) return 0;
  if (first.length === 1 || second.length === 1) {
    return first.includes(second) || second.includes(first) ? SINGLE_CHARACTER_SIMILARITY : 0;
  }
  return pairSimilarity(first, second);
}

const SINGLE_WORD_SIMILARITY = 0.8;

/** A single word is a weak match for a long example, but a long sentence is a good match for a one-word option. */
function wordSimilarity(said: readonly string[], meant: readonly string[]): number {
  if (said.length > 1 && meant.length > 1) return pairSimilarity(said, meant);
  if (!said.some((word) => meant.includes(word))) return 0;
  return SINGLE_WORD_SIMILARITY * (meant.length > 1 ? 1 / meant.length : said.length ** -CONTAINMENT_DAMPING);
}

function pairSimilarity(first: string | readonly string[], second: string | readonly string[]): number {
  const others = countPairs(second);
  let overlap = 0;
  for (const [pair, count] of countPairs(first)) overlap += Math.min(count, others.get(pair) ?? 0);
  const [small, large] = [first.length - 1, second.length - 1].toSorted((x, y) => x - y) as [number, number];
  return Math.max((2 * overlap) / (small + large), (overlap / small) * (small / large) ** CONTAINMENT_DAMPING);
}
