/*
 * Adds an exit to an interaction on the canvas. The hook's callback passes an updater to the
 * canvas; it answers null for a scene, and otherwise has `withNewBranch` build a new stage with
 * one more output and its button.
 */
import { useState } from 'react';
import { createStageBranch, type InteractionLayout, resolveActiveTheme, UniversalStageDataSchema } from '#schema';
import type { UniversalStageData } from '#schema';
import { translate } from '#studio/auth/language.tsx';
import { isScene } from '#studio/canvas-nodes/graph/index.ts';
import type { LiveCanvas } from './liveCanvas.ts';

/** Gives an interaction one more exit, with a button for it. */
export function useCanvasAddBranch({ props }: Pick<LiveCanvas, 'props'>): (interactionId: string) => void {
  // Stays the same function for the component's lifetime. `props()` is called on use, so that no
  // old snapshot is held.
  const [addBranch] = useState(() => (interactionId: string) => {
    const { snapshot, onUpdateNode } = props();
    const themeLayout = resolveActiveTheme(snapshot?.main.themes)?.layout;
    onUpdateNode?.(interactionId, (node) => (isScene(node) ? null : { stage: withNewBranch(node.stage, themeLayout) }));
  });
  return addBranch;
}

export function withNewBranch(
  stage: UniversalStageData | undefined,
  themeLayout: InteractionLayout | undefined,
): UniversalStageData {
  // Without a stage, the schema's defaults are the start.
  const { entities, outputs, ...rest } = stage ?? UniversalStageDataSchema.parse({});
  // With two outputs, the new one is called "分支 3".
  const name = translate('inspector.interaction.new_branch_default_name', '分支 {n}', { n: outputs.length + 1 });
  const { output, button } = createStageBranch({ name, themeLayout, existingEntities: entities });
  return { ...rest, entities: [...entities, button], outputs: [...outputs, output] };
}
