import type { DocumentEditMeta } from '#studio/state/document/commitDocumentEdit.ts';
import type { NodeDataUpdate } from '#studio/state/edits/chapterEditor.ts';
import type { StoryNode } from '#studio/state/edits/connections.ts';
import { changedFields, changesFor } from '#studio/components/inspector/paths.ts';

/** Writes fields of the inspected node. For lists, pass a function of the latest node. */
export type UpdateNode = (change: NodeDataUpdate, meta?: DocumentEditMeta) => void;

export type UpdateNodeById = (nodeId: string, change: NodeDataUpdate, meta?: DocumentEditMeta) => void;

/**
 * Writes to the node that the inspector was drawn for, even if another is selected when typed text is committed.
 * Controls may hand back the whole record, so only the fields that they changed are written.
 */
export function createNodeUpdate(shown: StoryNode, onUpdateNode: UpdateNodeById): UpdateNode {
  return (change, meta) => {
    if (typeof change === 'function') return onUpdateNode(shown.id, change, meta);
    if (Object.keys(changedFields(shown, change)).length === 0) return;
    onUpdateNode(shown.id, (latest) => changesFor(latest, shown, change), meta);
  };
}
