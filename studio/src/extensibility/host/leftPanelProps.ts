/** The props of an extension's panel in the left sidebar. */
import { useMemo } from 'react';
import type { PloqMain, PloqMeta, PloqResources, PloqVariablesFile, VtsPackage } from '#schema';
import { withMeta, withResources } from '#studio/state/document/metaEdits.ts';
import { type OpenWork, useDocumentView, useOpenWork } from '#studio/state/document/openWork.ts';
import { withoutProp, withoutVariable } from '#studio/state/document/variableDeletion.ts';
import { chapterEditorOf } from '#studio/state/edits/useChapterEditor.ts';
import { focusChapterNode, jumpToThemes, showChapter } from '#studio/state/view/navigation.ts';
import { previewFile, previewRemote, resetPreview } from '#studio/state/view/preview.ts';
import { exitFocusMode, selectNodes, useView } from '#studio/state/view/viewState.ts';

const NAVIGATION = {
  onSelectChapter: showChapter,
  onSelectNode: (node: { id: string } | null) => selectNodes(node ? [node.id] : []),
  onClearSelection: () => selectNodes([]),
  onFocusChapterNode: focusChapterNode,
  onJumpToThemes: jumpToThemes,
  onPreviewFile: previewFile,
  onPreviewRemote: previewRemote,
  onResetPreview: resetPreview,
  onExitFocus: exitFocusMode,
};

export function useLeftPanelProps() {
  const work = useOpenWork();
  const vtsResult = useDocumentView((view) => view.vtsResult);
  const { previewAsset, previewUrl, nodeClickToken, focusMode } = useView((whole) => whole);
  const edits = useMemo(() => editsOf(work), [work]);
  const rows = useMemo(() => deriveRowsFromVts(vtsResult), [vtsResult]);
  return { ...NAVIGATION, ...edits, ...rows, previewAsset, previewUrl, nodeClickToken, forcedCollapse: focusMode };
}

function editsOf(work: OpenWork) {
  const editor = chapterEditorOf(work);
  return {
    onUpdateMeta: (meta: PloqMeta) => work.edit((latest) => withMeta(latest, meta)),
    onUpdateMain: (main: PloqMain) => work.edit((latest) => ({ ...latest, main })),
    onUpdateVariables: (variables: PloqVariablesFile) => work.edit((latest) => ({ ...latest, variables })),
    onUpdateMarkdown: (markdown: string) =>
      work.edit((latest) => ({ ...latest, markdown }), { description: '修改正文', coalesceKey: 'markdown' }),
    onUpdateResources: (resources: PloqResources) => work.edit((latest) => withResources(latest, resources)),
    onDeleteVariableCascade: (name: string) => work.edit((latest) => withoutVariable(latest, name)),
    onDeletePropCascade: (id: string) => work.edit((latest) => withoutProp(latest, id)),
    onAddChapter: editor.addChapter,
    onDeleteChapter: editor.deleteChapter,
    onUpdateChapter: editor.updateChapterData,
    onReorderChapter: editor.reorderChapters,
    onUpdateNode: editor.updateNodeData,
    onDeleteNode: editor.deleteNode,
  };
}

const deriveRowsFromVts = (compiled: VtsPackage | null) => ({
  variablesRows: Object.entries(compiled?.variables ?? {}).map(([key, { type, defaultValue, description }]) => ({
    key,
    type,
    initial: String(defaultValue),
    description,
  })),
  itemsRows: compiled?.items.items ?? [],
});
