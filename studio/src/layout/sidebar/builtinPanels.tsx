/*
 * Registers three panels and adapts the sidebar's context to the panes that they show. The sidebar
 * passes one loosely typed context to labels and components alike, and each component casts it to
 * the fields it needs. Those casts check nothing: a prop renamed in the sidebar arrives here as
 * undefined without a type error. The components also deal with the states in which there is no
 * work or no selection.
 */
import type { ComponentProps } from 'react';
import type { PloqSnapshot } from '#schema';
import { useLanguage } from '#studio/auth/language.tsx';
import { IconFont } from '#studio/components/icons/index.ts';
import type { PanelContext, PanelRegistry } from '#studio/extensibility/registries/index.ts';
import { InspectorPane, MultiNodeInspectorPane } from '../inspector/node-pane/index.ts';
import { StoryChaptersSection, type StoryChaptersSectionProps } from '../left-sidebar/chapters/index.ts';
import { VariablesAndPropsPane, type VariablesAndPropsPaneProps } from '../left-sidebar/variables/index.ts';

/** The studio's own panels of the left sidebar. */
export function registerBuiltinPanels(registry: PanelRegistry): void {
  // No panel here names a side; the left sidebar takes every panel whose side isn't `right`.
  registry.register({
    id: 'builtin.panel.outline',
    order: 0,
    icon: <IconFont name="mulu" size={18} color="currentColor" aria-hidden />,
    getLabel: (t) => t('left_sidebar.story_assets.title', '作品与资产'),
    render: StoryAssetsPanel,
  });
  registry.register({
    id: 'builtin.panel.variables',
    order: 2,
    icon: <IconFont name="bianliang" size={18} color="currentColor" aria-hidden />,
    getLabel: (t) => t('left_sidebar.variables.combined_title', '数值与道具'),
    render: VariablesPanel,
  });
  // The sidebar applies `when` as a filter only to extension and detective panels, so this one
  // stays listed with nothing selected. That is why its label has a text for that state.
  registry.register({
    id: 'builtin.panel.inspector',
    order: 3,
    icon: <IconFont name="lifangti" size={18} color="currentColor" aria-hidden />,
    // A selection of several nodes goes before the single node: three selected ids give 批量属性 (3)
    // even if `selectedNode` is set.
    getLabel: (t, context) => {
      const { selectedNode, selectedNodeIds } = context as InspectorPanelContext;
      if (selectedNodeIds && selectedNodeIds.length > 1) return `批量属性 (${selectedNodeIds.length})`;
      if (selectedNode) return t('right_sidebar.inspector.title', '节点属性');
      return t('right_sidebar.inspector.disabled_title', '节点属性 (请选中画布节点后查看)');
    },
    when: [{ key: 'canShowInspector' }],
    render: InspectorPanelWrapper,
  });
}

/**
 * Chapters and images are left out because they are taken from the snapshot, which the section
 * itself doesn't receive.
 */
type StoryAssetsContext = Omit<StoryChaptersSectionProps, 'chapters' | 'images' | 'selectedChapterIndex'> & {
  snapshot: PloqSnapshot | null;
  selectedChapterIndex: number;
};

/** The work as a whole. */
export function StoryAssetsPanel(context: PanelContext) {
  const { t } = useLanguage();
  const { snapshot, ...handlers } = context as StoryAssetsContext;
  if (!snapshot) return <p className="panel-empty">{t('left_sidebar.manifest.empty', '未加载项目')}</p>;
  // Passes the handlers by name, since the context also carries everything meant for other panels.
  return (
    <StoryChaptersSection
      chapters={snapshot.chapters}
      images={snapshot.resources?.images}
      selectedChapterIndex={handlers.selectedChapterIndex}
      onSelectChapter={handlers.onSelectChapter}
      onAddChapter={handlers.onAddChapter}
      onDeleteChapter={handlers.onDeleteChapter}
      onReorderChapter={handlers.onReorderChapter}
      onUpdateChapter={handlers.onUpdateChapter}
    />
  );
}

/**
 * The sidebar speaks of a pane tab where the pane speaks of a sub-tab, so these two props are
 * swapped for the sidebar's names.
 */
type VariablesContext = Omit<VariablesAndPropsPaneProps, 'forceSubTab' | 'onForceSubTabConsumed'> & {
  forcePaneTab: string | null;
  onForcePaneTabConsumed: () => void;
};

/**
 * Lets through only the two tabs that this pane has. Any other forced value becomes undefined,
 * which leaves the pane's tab unforced.
 */
export function VariablesPanel(context: PanelContext) {
  const { forcePaneTab, onForcePaneTabConsumed, ...props } = context as VariablesContext;
  return (
    <VariablesAndPropsPane
      snapshot={props.snapshot}
      onUpdateVariables={props.onUpdateVariables}
      onDeleteVariableCascade={props.onDeleteVariableCascade}
      onDeletePropCascade={props.onDeletePropCascade}
      forceSubTab={forcePaneTab === 'items' || forcePaneTab === 'variables' ? forcePaneTab : undefined}
      onForceSubTabConsumed={onForcePaneTabConsumed}
    />
  );
}

/** What the sidebar says of the story nodes. */
type InspectorPanelContext = Omit<ComponentProps<typeof InspectorPane>, 'snapshot' | 'resources'> &
  Partial<Omit<ComponentProps<typeof MultiNodeInspectorPane>, 'snapshot'>> & { snapshot: PloqSnapshot | null };

/** Shows the inspector of what is selected. */
export function InspectorPanelWrapper(context: PanelContext) {
  const { t } = useLanguage();
  const { selectedNodeIds = [], snapshot, ...props } = context as InspectorPanelContext;
  if (selectedNodeIds.length > 1) {
    return <MultiNodeInspectorPane {...props} selectedNodeIds={selectedNodeIds} snapshot={snapshot} />;
  }
  if (!props.selectedNode) {
    return (
      <p className="panel-empty">{t('right_sidebar.inspector.disabled_title', '节点属性 (请选中画布节点后查看)')}</p>
    );
  }
  // The two inspectors differ on a missing work: this one is given undefined, while the one for
  // several nodes is given null.
  const work = snapshot ?? undefined;
  return <InspectorPane {...props} snapshot={work} resources={work?.resources} />;
}
