/** What the author does to the chart's layout. Each edit starts from the work as it is by then. */
import { transformBlueprintToStarChartPositions } from '#core';
import type { PloqSnapshot, PloqVariablesFile } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { withFields } from '#studio/state/edits/records.ts';
import * as chart from '#studio/state/star-map/edits.ts';
import { getView } from '#studio/state/view/viewState.ts';

/** Quick edits replace each other's notices. */
const tellChartEdit = (text: string): void => void notify('success', text, { id: 'star-chart' });

export function useStarChartEdits() {
  const work = useOpenWork();
  const edit = (change: (latest: PloqSnapshot) => PloqVariablesFile, notice?: string) => {
    work.edit((latest) => withFields(latest, { variables: change(latest) }));
    if (notice && work.current) tellChartEdit(notice);
  };
  const presentation = () => work.current?.variables.starMap.presentation;
  return {
    edit,
    changeOrientation: (orientation: chart.StarChartOrientation) => {
      if (orientation === presentation()?.orientation) return;
      edit(
        (latest) => chart.changeStarChartOrientation(latest, orientation),
        orientation === 'vertical' ? '已切换为纵向排版 (从上到下)' : '已切换为横向排版 (从左到右)',
      );
    },
    toggleEdgeLabels: () =>
      edit(
        chart.toggleStarChartEdgeLabels,
        presentation()?.showEdgeLabels ? '已隐藏连线选项分支文案' : '已开启连线选项分支文案',
      ),
    resetLayout: () => edit(chart.resetStarChartLayout, '已重置所有微调坐标，恢复原生 40px 自动排版'),
    snapToGrid: () => edit(chart.snapStarChartToGrid, '已将所有微调节点智能吸附到 20px 网格'),
    addRegion: () => {
      edit(chart.addStarChartRegion);
      tellChartEdit(`已添加剧情分幕底板: ${presentation()?.regions.at(-1)?.title}`);
    },
    syncBlueprint: () => {
      const chapters = work.current?.chapters;
      const positions = transformBlueprintToStarChartPositions(
        chapters?.[getView().selectedChapterIndex] ?? chapters?.[0],
      );
      const count = Object.keys(positions).length;
      if (count === 0) return void notify('warning', '当前章节未找到包含蓝图坐标的场景或交互节点');
      edit(
        (latest) => chart.placeStarChartNodes(latest, positions),
        `成功从战略蓝图映射 ${count} 个节点排版！已自动开启自由排版供您精修。`,
      );
    },
  };
}
