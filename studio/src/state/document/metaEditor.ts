import { type Dispatch, type SetStateAction, useMemo } from 'react';
import type { PloqMain, PloqMeta, PloqResources, PloqSnapshot, PloqVariablesFile } from '#schema';
import type { SelectedNode } from '#studio/canvas-nodes/selection.ts';
import type { DocumentEditMeta } from './commitDocumentEdit.ts';
import { withChangesOf, withMeta, withoutProp, withoutVariable, withResources } from './metaEdits.ts';
import type { DocumentRef, UpdateSnapshot } from './openDocument.ts';

export interface MetaEditorInput {
  /** What the views show, and so what their changes start from. */
  snapshot: PloqSnapshot | null;
  snapshotRef: DocumentRef;
  updateSnapshot: UpdateSnapshot;
  setSelectedNode: Dispatch<SetStateAction<SelectedNode | null>>;
}

/** The edits of the settings panes. */
export function useMetaEditor({ snapshot: shown, snapshotRef, updateSnapshot, setSelectedNode }: MetaEditorInput) {
  return useMemo(() => {
    const edit = (change: (work: PloqSnapshot) => PloqSnapshot, meta?: DocumentEditMeta) => {
      if (snapshotRef.current) updateSnapshot(change(snapshotRef.current), meta);
    };
    const editVariables = (change: (work: PloqSnapshot) => PloqSnapshot) => {
      edit(change);
      const variables = snapshotRef.current?.variables;
      // The open inspector has a copy of its own.
      setSelectedNode((node) =>
        node && 'variables' in node.data ? { ...node, data: { ...node.data, variables } } : node,
      );
    };
    return {
      handleUpdateMeta: (meta: PloqMeta) =>
        edit((work) => withMeta(work, withChangesOf(meta, shown?.main.meta, work.main.meta))),
      handleUpdateMain: (main: PloqMain) =>
        edit((work) => ({ ...work, main: withChangesOf(main, shown?.main, work.main) })),
      handleUpdateVariables: (variables: PloqVariablesFile) =>
        editVariables((work) => ({ ...work, variables: withChangesOf(variables, shown?.variables, work.variables) })),
      handleUpdateMarkdown: (markdown: string) =>
        edit((work) => ({ ...work, markdown }), { description: '修改正文', coalesceKey: 'markdown' }),
      handleUpdateResources: (resources: PloqResources) =>
        edit((work) => withResources(work, withChangesOf(resources, shown?.resources, work.resources))),
      handleDeleteVariableCascade: (name: string) => editVariables((work) => withoutVariable(work, name)),
      handleDeletePropCascade: (propId: string) => editVariables((work) => withoutProp(work, propId)),
    };
  }, [shown, snapshotRef, updateSnapshot, setSelectedNode]);
}
