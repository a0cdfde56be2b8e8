import type { ComponentType } from 'react';
import type { OpenedProject } from '#studio/state/saving/projectFolder.ts';

/** The submitted templates that wait for a decision. */
export const WelcomeTemplateReviewSection: ComponentType<{ onReady: (project: OpenedProject) => void }> = () => null;
