import { Clapperboard, Scale } from 'lucide-react';
import { lazy, Suspense } from 'react';
import { IconFont } from '#studio/components/icons/IconFont.tsx';
import { StoryAssetsContent } from '#studio/layout/story-assets/StoryAssetsContent.tsx';
import { VariablesPanel } from '#studio/layout/variables/VariablesPanel.tsx';
import type { PanelRegistry } from '#studio/registries/views.ts';
import { renderTargetTitle } from '#studio/state/view/renderTarget.ts';
import { getView } from '#studio/state/view/viewState.ts';
import { WORK_SCREENS_PANEL_ID } from '#studio/state/view/workScreens.ts';
import { InspectorPanelWrapper } from './InspectorPanelWrapper.tsx';

const WorkScreensPane = lazy(async () => ({
  default: (await import('#studio/layout/work-screens/WorkScreensPane.tsx')).WorkScreensPane,
}));
const ExtensionsPane = lazy(async () => ({
  default: (await import('#studio/layout/extension-manager/ExtensionsPane.tsx')).ExtensionsPane,
}));
const DetectiveWorkbenchPane = lazy(async () => ({
  default: (await import('#studio/layout/detective/DetectiveWorkbenchPane.tsx')).DetectiveWorkbenchPane,
}));

/** The studio's own panels of the left sidebar. */
export function registerBuiltinPanels(registry: PanelRegistry): void {
  registry.register({
    id: 'builtin.panel.outline',
    order: 0,
    icon: <IconFont name="mulu" size={18} color="currentColor" aria-hidden />,
    getLabel: (t) => t('left_sidebar.story_assets.title', '作品与资产'),
    render: StoryAssetsContent,
  });
  registry.register({
    id: WORK_SCREENS_PANEL_ID,
    order: 1,
    icon: <Clapperboard size={18} aria-hidden />,
    getLabel: (t) => t('left_sidebar.work_screens.title', '开始与结局'),
    render: () => (
      <Suspense>
        <WorkScreensPane />
      </Suspense>
    ),
  });
  registry.register({
    id: 'builtin.panel.variables',
    order: 2,
    icon: <IconFont name="bianliang" size={18} color="currentColor" aria-hidden />,
    getLabel: (t) => t('left_sidebar.variables.combined_title', '数值与道具'),
    render: VariablesPanel,
  });
  registry.register({
    id: 'builtin.panel.inspector',
    order: 3,
    icon: <IconFont name="lifangti" size={18} color="currentColor" aria-hidden />,
    getLabel: (t, { renderTarget }) => {
      const { viewportTab, selectedEntityId, selectedNodeIds } = getView();
      if (viewportTab === 'play') return t('play.runtime_monitor.title', '试玩监视器');
      if (viewportTab === 'media-edit') return t('left_sidebar.media_edit.title', '媒体编辑');
      if (viewportTab === 'stage' && selectedEntityId) return t('stage.inspector.entity_title', '贴片属性');
      if (viewportTab === 'stage') return t('stage.inspector.layout_title', '排版属性');
      if (viewportTab === 'starmap') return renderTargetTitle(String(renderTarget), t);
      if (selectedNodeIds.length > 1)
        return t('inspector.multiselect.panel', '批量属性 ({count})', { count: selectedNodeIds.length });
      if (selectedNodeIds.length === 1) return t('right_sidebar.inspector.title', '节点属性');
      return t('right_sidebar.inspector.disabled_title', '节点属性 (请选中画布节点后查看)');
    },
    when: [{ key: 'canShowInspector' }],
    render: InspectorPanelWrapper,
  });
  registry.register({
    id: 'builtin.panel.extensions',
    order: 4,
    icon: <IconFont name="ziyuanguanli" size={18} color="currentColor" aria-hidden />,
    getLabel: (t) => t('left_sidebar.extensions.section_title', '扩展'),
    render: () => (
      <Suspense>
        <ExtensionsPane />
      </Suspense>
    ),
  });
  registry.register({
    id: 'builtin.panel.detective',
    order: 6,
    icon: <Scale size={18} aria-hidden />,
    getLabel: (t) => t('left_sidebar.detective.title', '探案工作台'),
    when: [{ key: 'canShowDetective' }],
    render: () => (
      <Suspense>
        <DetectiveWorkbenchPane />
      </Suspense>
    ),
  });
}
