/*
 * Shows how many scenes and interactions are selected, offers actions for all of them at once and
 * lists them for picking a single one. The selected ids are matched against one chapter for the
 * counts and the list, while the actions pass the ids themselves to handlers registered by the
 * canvas. Deletion asks for confirmation first. The list is virtualized with rows of a fixed
 * height.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import { CheckSquare, FolderPlus, Music, Trash2, X } from 'lucide-react';
import { useMemo, useRef } from 'react';
import type { PloqChapter, PloqSnapshot } from '#schema';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getCanvasCommandHandlers } from '#studio/registries/handlers.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import { isScene, type StoryNode } from '#studio/state/edits/connections.ts';

export interface MultiNodeInspectorPaneProps {
  selectedNodeIds: readonly string[];
  snapshot?: PloqSnapshot | null | undefined;
  selectedChapterIndex?: number | undefined;
  onClearSelection?: (() => void) | undefined;
  onSelectNode?: ((nodeId: string) => void) | undefined;
}

/** The selected nodes that are in the chapter; some may have been deleted meanwhile. */
function matchSelection(chapter: PloqChapter | undefined, selectedNodeIds: readonly string[]) {
  // A set keeps each lookup cheap when a whole chapter is selected.
  const ids = new Set(selectedNodeIds);
  const isSelected = ({ id }: StoryNode) => ids.has(id);
  // Filtering the chapter gives the nodes in chapter order, not in the order of selection. Without
  // a chapter both lists are empty.
  return {
    scenes: chapter?.scenes.filter(isSelected) ?? [],
    interactions: chapter?.interactions.filter(isSelected) ?? [],
  };
}

/** The actions for several selected nodes, which the canvas carries out. */
export function MultiNodeInspectorPane({
  selectedNodeIds,
  snapshot,
  selectedChapterIndex = 0,
  onClearSelection,
  onSelectNode,
}: MultiNodeInspectorPaneProps) {
  const { t } = useLanguage();
  // An index with no chapter behind it falls back to the first one. Without a snapshot the result
  // is undefined, which matchSelection accepts.
  const chapter = snapshot?.chapters[selectedChapterIndex] ?? snapshot?.chapters[0];
  // Filters again only when the chapter or the array of ids is a different object, not on every
  // render.
  const { scenes, interactions } = useMemo(() => matchSelection(chapter, selectedNodeIds), [chapter, selectedNodeIds]);
  // Counts the ids, as the actions receive them. The heading of the list counts the nodes found:
  // with five ids of which one is no longer in the chapter, the title says 5 and the list 4.
  const count = selectedNodeIds.length;
  // The handlers get an array of their own, since the prop is read-only. It is made when an action
  // runs.
  const ids = () => [...selectedNodeIds];
  const askToDelete = () =>
    dialogRegistry.open('builtin.dialog.confirm', {
      danger: true,
      message: t('inspector.multiselect.delete_question', '确认批量删除选中的 {count} 个节点吗？关联连线也将被移除。', {
        count,
      }),
      // The handlers are looked up on confirmation, not when the dialog opens, so the ones
      // registered at that time are used. If no delete handler is registered, nothing happens.
      onConfirm: () => getCanvasCommandHandlers().onDeleteNodes?.(ids()),
    });
  return (
    <div className="batch-pane">
      <header className="batch-head">
        <CheckSquare size={14} aria-hidden />
        <strong>{t('inspector.multiselect.title', '已选择 {count} 个节点', { count })}</strong>
        {onClearSelection && (
          <StudioButton
            size="compact"
            variant="ghost"
            title={t('inspector.multiselect.deselect_all', '取消所有多选')}
            onClick={onClearSelection}
          >
            <X />
            {t('inspector.multiselect.deselect', '取消全选')}
          </StudioButton>
        )}
      </header>
      <dl className="batch-counts">
        <div>
          <dt>{t('inspector.multiselect.scenes', '场景节点')}</dt>
          <dd>{scenes.length}</dd>
        </div>
        <div className="is-interaction">
          <dt>{t('inspector.multiselect.interactions', '交互节点')}</dt>
          <dd>{interactions.length}</dd>
        </div>
      </dl>
      <h3>{t('inspector.multiselect.actions', '快捷批量操作')}</h3>
      <StudioButton onClick={() => getCanvasCommandHandlers().onBatchZoneMusic?.(ids())}>
        <Music />
        {t('inspector.multiselect.set_music', '批量设置区域背景音乐...')}
      </StudioButton>
      <StudioButton onClick={() => getCanvasCommandHandlers().onBatchGroupName?.(ids())}>
        <FolderPlus />
        {t('inspector.multiselect.set_group', '批量设置节点打包分组...')}
      </StudioButton>
      <StudioButton className="is-destructive" onClick={askToDelete}>
        <Trash2 />
        {t('inspector.multiselect.delete', '批量删除所选节点 ({count})', { count })}
      </StudioButton>
      <h3>{t('inspector.multiselect.list', '节点清单 ({count})', { count: scenes.length + interactions.length })}</h3>
      <NodeList nodes={[...scenes, ...interactions]} onSelectNode={onSelectNode} />
    </div>
  );
}

/**
 * In pixels. Serves both as the virtualizer's estimate and as the height set on each row. Rows are
 * never measured, so the two have to agree or the rows would overlap or leave gaps.
 */
const ROW_HEIGHT = 28;

/** Lists the selected nodes. Only the rows near the view are drawn, since whole chapters can be selected. */
function NodeList({ nodes, onSelectNode }: { nodes: StoryNode[] } & Pick<MultiNodeInspectorPaneProps, 'onSelectNode'>) {
  const { t } = useLanguage();
  const scroller = useRef<HTMLDivElement>(null);
  const rows = useVirtualizer({
    count: nodes.length,
    // A function, because the element doesn't exist yet during the first render.
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 4,
  });
  // The inner box has the height of the full list, so the scrollbar is right although few rows
  // exist: 100 nodes make 2800 pixels. Each row is shifted to its own start, which for index 10 is
  // 280 pixels.
  return (
    <div ref={scroller} className="batch-list">
      <div style={{ height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ index, start }) => {
          // The virtualizer counts up to nodes.length, so the index is within the array.
          const node = nodes[index]!;
          const kind = isScene(node) ? 'scene' : 'interaction';
          // An interaction is named by its prompt, then its label, then a general term. The ||
          // operator passes over empty strings as well as missing values.
          const text = isScene(node)
            ? node.label
            : node.choicePrompt || node.label || t('inspector.multiselect.interactions', '交互节点');
          // The node's id is the key, so a row's element stays with its node while scrolling
          // changes which rows exist. Without onSelectNode the rows are disabled and serve only as
          // a list.
          return (
            <button
              key={node.id}
              type="button"
              className={`batch-row is-${kind}`}
              style={{ height: ROW_HEIGHT, translate: `0 ${start}px` }}
              title={t('inspector.multiselect.focus', '点击单选聚焦：{name}', { name: text })}
              disabled={!onSelectNode}
              onClick={() => onSelectNode?.(node.id)}
            >
              <span>{text}</span>
              <small>
                {kind === 'scene'
                  ? t('inspector.multiselect.scene', '场景')
                  : t('inspector.multiselect.interaction', '交互')}
              </small>
            </button>
          );
        })}
      </div>
    </div>
  );
}
