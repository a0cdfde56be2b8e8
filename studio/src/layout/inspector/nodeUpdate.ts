import type { DocumentEditMeta } from '#studio/state/document/commitDocumentEdit.ts';
import type { NodeDataUpdate } from '#studio/state/edits/chapterEditor.ts';
import type { StoryNode } from '#studio/state/edits/connections.ts';
import { changedFields, changesFor } from '#studio/components/inspector/paths.ts';

/** Writes fields of the inspected node. Lists that others edit too are given as a function of the latest node. */
export type UpdateNode = (change: NodeDataUpdate, meta?: DocumentEditMeta) => void;

export type UpdateNodeById = (nodeId: string, change: NodeDataUpdate, meta?: DocumentEditMeta) => void;

/**
 * Bound to the node that the inspector was drawn for, whatever is selected when a draft comes in. Controls may hand back the
 * whole record that they were given: only what they changed of it is written.
 */
export function createNodeUpdate(shown: StoryNode, onUpdateNode: UpdateNodeById): UpdateNode {
  return (change, meta) => {
    if (typeof change === 'function') return onUpdateNode(shown.id, change, meta);
    if (Object.keys(changedFields(shown, change)).length === 0) return;
    onUpdateNode(shown.id, (latest) => changesFor(latest, shown, change), meta);
  };
}
