import type { ComponentType } from 'react';

export interface WelcomeOnboardingAnchorProps {
  /** What the author has seen and done on the start page. */
  customData?: Readonly<Record<string, boolean>>;
  /** Hints are remembered for each account. */
  userId?: string;
}

/** Shows the start page's onboarding hints beside what they explain. */
export const WelcomeOnboardingAnchor: ComponentType<WelcomeOnboardingAnchorProps> = () => null;
