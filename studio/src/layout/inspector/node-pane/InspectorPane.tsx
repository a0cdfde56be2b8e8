/*
 * Shows the editable name, the delete button and the property cards of one story node. The outer
 * component renders nothing without a node and otherwise creates a sheet keyed by its id. In the
 * sheet, the name field and the cards send their changes through one update function made for that
 * node, while deletion first passes through a confirm dialog.
 */
import { Trash2 } from 'lucide-react';
import { useRef } from 'react';
import type { PloqMeta, PloqResources, PloqSnapshot } from '#schema';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { isScene, type StoryNode } from '#studio/state/edits/connections.ts';
import { InteractionNodeComponent } from '../interaction/InteractionNodeComponent.tsx';
import { createNodeUpdate, type UpdateNodeById } from '../nodeUpdate.ts';
import { SceneNodeComponent } from '../scene/SceneNodeComponent.tsx';
import { usePinnedHeadings } from './pinnedHeadings.ts';

export interface InspectorPaneProps {
  selectedNode: StoryNode | null;
  onUpdateNode: UpdateNodeById;
  onDeleteNode?: ((nodeId: string) => void) | undefined;
  resources?: PloqResources | undefined;
  snapshot?: PloqSnapshot | undefined;
  baseTheme?: Record<string, unknown> | undefined;
  baseEndingTheme?: Record<string, unknown> | undefined;
  onJumpToThemes?: ((nodeType?: string) => void) | undefined;
  defaultScreenOrientation?: PloqMeta['screenOrientation'] | undefined;
  /** Whether headings stay in view while the pane scrolls. */
  stickyHeaders?: boolean;
}

/** The property sheet of the one selected story node. */
export function InspectorPane({ selectedNode, ...props }: InspectorPaneProps) {
  // Each node gets fields of its own, so text typed for one never ends up in the next.
  return selectedNode && <NodeSheet key={selectedNode.id} node={selectedNode} {...props} />;
}

/**
 * The props not named here are gathered in surroundings and handed on unchanged to the scene or
 * interaction cards. A new prop for those cards therefore needs no change in this function.
 */
function NodeSheet({
  node,
  onUpdateNode,
  onDeleteNode,
  stickyHeaders = true,
  ...surroundings
}: Omit<InspectorPaneProps, 'selectedNode'> & { node: StoryNode }) {
  const scroller = useRef<HTMLDivElement>(null);
  const head = useRef<HTMLElement>(null);
  // Both refs are still null during the first render. The hook reads them in a layout effect, when
  // React has attached the elements.
  usePinnedHeadings(scroller, head, stickyHeaders);

  const { t } = useLanguage();
  const nameLabel = t('inspector.node.name', '编辑节点名称');
  const deleteLabel = t('inspector.node.delete', '删除此节点及其连线');
  // Ties changes to this node, so the name field and the cards below pass only the fields that
  // change.
  const update = createNodeUpdate(node, onUpdateNode);
  // One update sets all the names together, which keeps them equal. Renaming a scene to 'A' sends
  // label, slugline and title as 'A'; for an interaction the spread of false adds nothing, and no
  // title is sent.
  const rename = (label: string) => update({ label, slugline: label, ...(isScene(node) && { title: label }) });
  // Only opens the dialog; the deletion waits for onConfirm. The question shows the id when the
  // label is empty.
  const askToDelete = () =>
    dialogRegistry.open('builtin.dialog.confirm', {
      title: t('inspector.node.delete_title', '删除节点'),
      danger: true,
      message: t('inspector.node.delete_question', '确定删除节点「{name}」吗？', { name: node.label || node.id }),
      detail: t('inspector.node.delete_detail', '与其关联的所有连线将一起删除。可以撤销。'),
      confirmLabel: t('inspector.node.delete_confirm', '确定删除'),
      cancelLabel: t('common.cancel', '取消'),
      onConfirm: () => onDeleteNode?.(node.id),
    });
  // When headings aren't pinned, the attribute must be undefined rather than false: React would
  // write a false data attribute as the text "false", and a selector that tests only for its
  // presence would still match.
  return (
    <div ref={scroller} className="inspector-pane" data-pins-head={stickyHeaders || undefined}>
      <header ref={head} className="inspector-head">
        <DebouncedTextField
          value={node.label}
          onCommit={rename}
          placeholder={nameLabel}
          title={nameLabel}
          ariaLabel={nameLabel}
        />
        <StudioButton
          variant="ghost"
          className="is-icon"
          title={deleteLabel}
          aria-label={deleteLabel}
          onClick={askToDelete}
        >
          <Trash2 />
        </StudioButton>
      </header>
      {isScene(node) ? (
        <SceneNodeComponent {...surroundings} data={node} onUpdateNode={update} />
      ) : (
        <InteractionNodeComponent {...surroundings} data={node} onUpdateNode={update} />
      )}
    </div>
  );
}
