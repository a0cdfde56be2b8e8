import { useState } from 'react';
import { resolveActiveTheme } from '#schema';
import { withNewBranch } from '#studio/state/edits/branches.ts';
import { isScene } from '#studio/state/edits/connections.ts';
import type { LiveCanvas } from './liveCanvas.ts';

/** Returns a function that gives an interaction one more exit, with a button for it. */
export function useCanvasAddBranch(canvas: LiveCanvas): (interactionId: string) => void {
  const [addBranch] = useState(() => (interactionId: string) => {
    const themeLayout = resolveActiveTheme(canvas.props().snapshot?.main.themes)?.layout;
    canvas.editor.updateNodeData(interactionId, (node) =>
      isScene(node) ? null : { stage: withNewBranch(node.stage, themeLayout) },
    );
  });
  return addBranch;
}
