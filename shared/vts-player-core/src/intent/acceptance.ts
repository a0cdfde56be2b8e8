import type { IntentMatch } from './match.ts';

/** How far the best option must lead the runner-up where the interaction doesn't say. */
const LEAD_MARGIN = 0.12;

/** A lower score is no answer at all. */
export const MIN_USABLE_SCORE = 0.15;

const DEFAULT_THRESHOLD = 0.3;

/** An interaction's strictness as a share of 1. It is stored as a percentage; older works hold the share itself. */
export function resolveLeadThreshold(leadMargin: unknown): number {
  if (typeof leadMargin !== 'number' || !(leadMargin > 0)) return DEFAULT_THRESHOLD;
  return leadMargin > 1 ? Math.min(0.9, Math.max(0.1, leadMargin / 100)) : leadMargin;
}

/** Binary fractions: 0.95 leads 0.85 by 0.1, not by a hair less. */
const ROUNDING = 1e-9;

type Scores = Pick<IntentMatch, 'optionId' | 'confidence' | 'runnerUp'>;

/** The runner-up is too close to tell which of the two is meant. */
export function isAmbiguous({ optionId, confidence, runnerUp }: Scores, margin = LEAD_MARGIN): boolean {
  return optionId !== null && runnerUp > 0 && confidence - runnerUp < margin - ROUNDING;
}

export interface LocalVerdict {
  /** The answer is clear enough to be taken without asking the network. */
  localHit: boolean;
  ambiguous: boolean;
}

/** Whether a local match may stand by itself. */
export function judgeLocalMatch(match: IntentMatch, threshold: number): LocalVerdict {
  const confident =
    match.optionId !== null && match.confidence >= MIN_USABLE_SCORE && match.confidence >= threshold - ROUNDING;
  const ambiguous = confident && match.details.length > 1 && isAmbiguous(match, threshold);
  return { localHit: confident && !ambiguous, ambiguous };
}
