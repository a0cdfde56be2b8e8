/*
 * Connects the shown work, the selection and the chapter editor to the inspector panes. Several
 * selected nodes lead to the batch pane, one node to its property sheet, and none to a short
 * notice. Edits and deletions go out through the editor; the panes receive the work as props.
 */
import { resolveActiveTheme } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { openDocument, useShownWork } from '#studio/state/document/openWork.ts';
import { useChapterEditor } from '#studio/state/edits/useChapterEditor.ts';
import { jumpToThemes } from '#studio/state/view/navigation.ts';
import { useSelectedNode } from '#studio/state/view/selectedNode.ts';
import { selectNodes, useView } from '#studio/state/view/viewState.ts';
import { InspectorPane } from './InspectorPane.tsx';
import { MultiNodeInspectorPane } from './MultiNodeInspectorPane.tsx';

/** The inspector of the story nodes that are selected. */
export function NodeInspectorPanel() {
  const { t } = useLanguage();
  const snapshot = useShownWork() ?? undefined;
  const editor = useChapterEditor();
  const selectedNode = useSelectedNode((node) => node);
  const selectedNodeIds = useView((view) => view.selectedNodeIds);
  const selectedChapterIndex = useView((view) => view.selectedChapterIndex);
  // Decided by the number of ids, before the single node is looked at. Picking a row replaces the
  // selection with one id, so the next render moves on to the single sheet.
  if (selectedNodeIds.length > 1) {
    return (
      <MultiNodeInspectorPane
        {...{ selectedNodeIds, snapshot, selectedChapterIndex }}
        onSelectNode={(id) => selectNodes([id])}
        onClearSelection={() => selectNodes([])}
      />
    );
  }
  if (!selectedNode) {
    return (
      <p className="panel-empty">{t('right_sidebar.inspector.disabled_title', '节点属性 (请选中画布节点后查看)')}</p>
    );
  }
  const themes = snapshot?.main.themes;
  return (
    <InspectorPane
      selectedNode={selectedNode}
      snapshot={snapshot}
      resources={snapshot?.resources}
      defaultScreenOrientation={snapshot?.main.meta.screenOrientation}
      baseTheme={resolveActiveTheme(themes, 'interaction')}
      baseEndingTheme={resolveActiveTheme(themes, 'ending')?.ending}
      onUpdateNode={(...update) => {
        // The edit comes first, so that showLatest runs when the change has already been handed to
        // the editor.
        editor.updateNodeData(...update);
        openDocument.showLatest();
      }}
      onDeleteNode={editor.deleteNode}
      onJumpToThemes={jumpToThemes}
    />
  );
}
