import { type Dispatch, type SetStateAction, useMemo } from 'react';
import type { PloqMain, PloqMeta, PloqResources, PloqSnapshot, PloqVariablesFile } from '#schema';
import type { SelectedNode } from '#studio/canvas-nodes/selection.ts';
import { withFields } from '../edits/records.ts';
import type { DocumentEditMeta } from './commitDocumentEdit.ts';
import { withChangesOf, withMeta, withResources } from './metaEdits.ts';
import type { DocumentRef, UpdateSnapshot } from './openDocument.ts';
import { withoutProp, withoutVariable } from './variableDeletion.ts';

/** What is shown lags behind the work: what depends on the variables as they are is worked out when it is written. */
export type VariablesUpdate = PloqVariablesFile | ((current: PloqVariablesFile) => PloqVariablesFile);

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
      const work = snapshotRef.current;
      const next = work && change(work);
      if (next !== work) updateSnapshot(next, meta);
    };
    const editVariables = (change: (work: PloqSnapshot) => PloqSnapshot, meta?: DocumentEditMeta) => {
      edit(change, meta);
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
      handleUpdateVariables: (change: VariablesUpdate, meta?: DocumentEditMeta) =>
        editVariables((work) => {
          const variables =
            typeof change === 'function'
              ? change(work.variables)
              : withChangesOf(change, shown?.variables, work.variables);
          return withFields(work, { variables });
        }, meta),
      handleUpdateMarkdown: (markdown: string) =>
        edit((work) => ({ ...work, markdown }), { description: '修改正文', coalesceKey: 'markdown' }),
      handleUpdateResources: (resources: PloqResources) =>
        edit((work) => withResources(work, withChangesOf(resources, shown?.resources, work.resources))),
      handleDeleteVariableCascade: (name: string) => editVariables((work) => withoutVariable(work, name)),
      handleDeletePropCascade: (propId: string) => editVariables((work) => withoutProp(work, propId)),
    };
  }, [shown, snapshotRef, updateSnapshot, setSelectedNode]);
}
