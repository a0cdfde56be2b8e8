import type { IntentMatch } from './match.ts';

/** How far the best option must lead the runner-up if the caller sets no other margin. */
const LEAD_MARGIN = 0.12;

/** Lower scores count as no match. */
export const MIN_USABLE_SCORE = 0.15;

const DEFAULT_THRESHOLD = 0.3;

/** Reads an interaction's strictness as a fraction. It is stored as a percentage; in older works, as the fraction. */
export function resolveLeadThreshold(leadMargin: unknown): number {
  if (typeof leadMargin !== 'number' || !(leadMargin > 0)) return DEFAULT_THRESHOLD;
  return leadMargin > 1 ? Math.min(0.9, Math.max(0.1, leadMargin / 100)) : leadMargin;
}

/** Allows for rounding errors: as floating-point numbers, 0.95 - 0.85 is slightly less than 0.1. */
const ROUNDING = 1e-9;

type Scores = Pick<IntentMatch, 'optionId' | 'confidence' | 'runnerUp'>;

/** Whether the runner-up is so close that either option may be meant. */
export function isAmbiguous({ optionId, confidence, runnerUp }: Scores, margin = LEAD_MARGIN): boolean {
  return optionId !== null && runnerUp > 0 && confidence - runnerUp < margin - ROUNDING;
}

export interface LocalVerdict {
  /** The answer is clear enough to be taken without asking the network. */
  localHit: boolean;
  ambiguous: boolean;
}

/** Judges whether a local match is clear enough, or the backend has to be asked. */
export function judgeLocalMatch(match: IntentMatch, threshold: number): LocalVerdict {
  const confident =
    match.optionId !== null && match.confidence >= MIN_USABLE_SCORE && match.confidence >= threshold - ROUNDING;
  const ambiguous = confident && match.details.length > 1 && isAmbiguous(match, threshold);
  return { localHit: confident && !ambiguous, ambiguous };
}
