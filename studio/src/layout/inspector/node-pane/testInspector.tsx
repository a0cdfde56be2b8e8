/*
 * Mounts the inspector panel with its providers for tests that start from a newly added
 * interaction. The panel is rendered before the work is opened, so the syncing of the selection
 * already runs when the node is added.
 */
import { useEffect } from 'react';
import { expect } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import type { PloqSnapshot } from '#schema';
import { DialogProvider } from '#studio/components/dialog/dialogs.tsx';
import { openDocument } from '#studio/state/document/openWork.ts';
import { chapterEditorOf, keepSelectionInStep } from '#studio/state/edits/useChapterEditor.ts';
import { ProjectRootProvider } from '#studio/state/files/projectRoot.tsx';
import { ShortcutProvider } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { NodeInspectorPanel } from './NodeInspectorPanel.tsx';

function Inspector() {
  useEffect(() => keepSelectionInStep(), []);
  return <NodeInspectorPanel />;
}

/** Opens the work, adds an interaction to it, and waits until the inspector shows the interaction. */
export async function inspectNewInteraction(work: PloqSnapshot): Promise<void> {
  const screen = await render(
    <DialogProvider>
      <ShortcutProvider>
        <ProjectRootProvider>
          <Inspector />
        </ProjectRootProvider>
      </ShortcutProvider>
    </DialogProvider>,
  );
  openDocument.open(work, null);
  chapterEditorOf(openDocument.work).addNode({ kind: 'interaction' });
  // The row of the first branch is the sign that the interaction is selected and drawn; a caller
  // that didn't await this could query an empty panel.
  await expect.element(screen.getByText('1. 分支 1')).toBeVisible();
}
