/*
 * Looks up the question of the current stage's interaction in the session's snapshot and draws it
 * as a paragraph styled by the theme's layout, or by the default layout if the theme has none.
 */
import { questionCss } from '#core';
import { DEFAULT_INTERACTION_LAYOUT } from '#schema';
import { findTargetInteraction } from '#studio/state/stages/stageData.ts';
import { Drawn } from '../entities/Drawn.tsx';
import { StageLayer } from '../entities/StageLayer.tsx';
import { useStageSession } from '../session/session.ts';

/** The interaction's question, behind the stickers as viewers see it. */
export function StageMonitorQuestion() {
  const stage = useStageSession((session) => session.currentStage);
  const layout = useStageSession((session) => session.themeLayout) ?? DEFAULT_INTERACTION_LAYOUT;
  const question = useStageSession(
    ({ context, snapshot }) => context && snapshot && findTargetInteraction(snapshot, context)?.choicePrompt,
  );
  // No context, snapshot, matching interaction or prompt leaves `question` falsy, and an empty
  // prompt counts as none too.
  if (!question || !layout.showTitle) return null;
  const style = questionCss(layout, stage);
  return (
    <StageLayer>
      <Drawn drawing={{ tag: 'p', className: 'interaction-question', style, children: [question] }} />
    </StageLayer>
  );
}
