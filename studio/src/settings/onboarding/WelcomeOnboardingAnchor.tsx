import { useMemo } from 'react';
import { ScheduledHint } from './ScheduledHint.tsx';

export interface WelcomeOnboardingAnchorProps {
  /** What the author has seen and done on the start page. */
  customData?: Readonly<Record<string, boolean>>;
  /** Hints are remembered for each account. */
  userId?: string;
}

/** Shows the start page's onboarding hints beside what they explain. */
export function WelcomeOnboardingAnchor({ customData, userId }: WelcomeOnboardingAnchorProps) {
  const context = useMemo(() => ({ snapshot: null, customData }), [customData]);
  return <ScheduledHint context={context} userId={userId} />;
}
