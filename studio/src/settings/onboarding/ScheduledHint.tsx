import { HintBubble } from './HintBubble.tsx';
import type { HintContext } from './hints/definition.ts';
import { useHintScheduler } from './scheduler.ts';

/** Shows the hint bubble that is due, if there is one. */
export function ScheduledHint({ context, userId }: { context: HintContext; userId: string | undefined }) {
  const { activeBubbleHint: hint, dismissActiveBubble, completeActiveBubble } = useHintScheduler(context, { userId });
  if (!hint) return null;
  return <HintBubble key={hint.id} hint={hint} onDismiss={dismissActiveBubble} onComplete={completeActiveBubble} />;
}
