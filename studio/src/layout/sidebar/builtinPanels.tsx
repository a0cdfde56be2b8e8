import type { ComponentProps } from 'react';
import type { PloqSnapshot } from '#schema';
import { useLanguage } from '#studio/auth/language.tsx';
import { IconFont } from '#studio/components/icons/index.ts';
import type { PanelContext, PanelRegistry } from '#studio/extensibility/registries/index.ts';
import { InspectorPane, MultiNodeInspectorPane } from '../inspector/node-pane/index.ts';

/** The studio's own panels of the left sidebar. */
export function registerBuiltinPanels(registry: PanelRegistry): void {
  registry.register({
    id: 'builtin.panel.inspector',
    order: 3,
    icon: <IconFont name="lifangti" size={18} aria-hidden />,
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
  const work = snapshot ?? undefined;
  return <InspectorPane {...props} snapshot={work} resources={work?.resources} />;
}
