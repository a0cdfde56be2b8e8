import { createContext, use } from 'react';
import type { PloqResources, StageOutput } from '#schema';
import type { StageTarget } from '#studio/state/view/viewState.ts';
import type { VariableCandidate } from './variableCandidates.ts';

/** The kind of stage decides what a tap can lead to, such as a branch or a step of the loading screen. */
export type StageKind = 'story' | 'ending' | 'loading';

export function stageKindOf(target: StageTarget | null): StageKind {
  const kind = target?.targetType === 'preset' ? target.presetKind : target?.targetType;
  if (kind === 'ending' || kind === 'ending-default') return 'ending';
  return kind === 'loading' ? 'loading' : 'story';
}

/** The outputs, variables and assets that a card's sections offer, collected once for the whole card. */
export interface CardSurroundings {
  stageKind: StageKind;
  outputs: readonly StageOutput[];
  candidates: readonly VariableCandidate[];
  resources: PloqResources | undefined;
}

export const CardSurroundingsContext = createContext<CardSurroundings>({
  stageKind: 'story',
  outputs: [],
  candidates: [],
  resources: undefined,
});

export const useCardSurroundings = (): CardSurroundings => use(CardSurroundingsContext);
