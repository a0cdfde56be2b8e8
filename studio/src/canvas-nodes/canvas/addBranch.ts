import { useState } from 'react';
import { resolveActiveTheme } from '#schema';
import { withNewBranch } from '#studio/state/edits/branches.ts';
import { isScene } from '#studio/state/edits/connections.ts';
import type { LiveCanvas } from './liveCanvas.ts';

/** Gives an interaction one more exit, with a button for it. */
export function useCanvasAddBranch({ props }: Pick<LiveCanvas, 'props'>): (interactionId: string) => void {
  const [addBranch] = useState(() => (interactionId: string) => {
    const { snapshot, onUpdateNode } = props();
    const themeLayout = resolveActiveTheme(snapshot?.main.themes)?.layout;
    onUpdateNode?.(interactionId, (node) => (isScene(node) ? null : { stage: withNewBranch(node.stage, themeLayout) }));
  });
  return addBranch;
}
