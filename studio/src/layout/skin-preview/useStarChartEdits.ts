/** The edits of the star chart's layout. Each starts from the latest work. */
import { transformBlueprintToStarChartPositions } from '#core';
import type { PloqSnapshot, PloqVariablesFile } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate, type TextValues } from '#studio/i18n/language.tsx';
import { useOpenWork } from '#studio/state/document/openWork.ts';
import { withFields } from '#studio/state/edits/records.ts';
import * as chart from '#studio/state/star-map/edits.ts';
import { getView } from '#studio/state/view/viewState.ts';

/** The notices of chart edits share one id, so that a new one replaces the last. */
const tellChartEdit = (text: string): void => void notify('success', text, { id: 'star-chart' });

const notice = (key: string, values?: TextValues): string => translate(`starchart.notice.${key}`, '', values);

/**
 * Gives the chart's controls their actions. They read the work and the view when called, not when
 * the component was drawn.
 */
export function useStarChartEdits() {
  const work = useOpenWork();
  // `change` gets the latest work and returns new variables; the other fields of the work stay as
  // they are. The notice `told` is left out when no work is open.
  const edit = (change: (latest: PloqSnapshot) => PloqVariablesFile, told?: string) => {
    work.edit((latest) => withFields(latest, { variables: change(latest) }));
    if (told && work.current) tellChartEdit(told);
  };
  const shownChapter = () => getView().selectedChapterIndex;
  const presentation = () => work.current?.variables.starMap.presentation;
  return {
    edit,
    changeOrientation: (orientation: chart.StarChartOrientation) => {
      // Picking the orientation that is already set makes no edit and shows no notice.
      if (orientation === presentation()?.orientation) return;
      edit((latest) => chart.changeStarChartOrientation(latest, orientation), notice(orientation));
    },
    // The notice is worded before the edit runs, so labels that are shown now lead to the text for
    // hidden ones.
    toggleEdgeLabels: () =>
      edit(chart.toggleStarChartEdgeLabels, notice(presentation()?.showEdgeLabels ? 'labels_hidden' : 'labels_shown')),
    resetLayout: () => edit((latest) => chart.resetStarChartLayout(latest, shownChapter()), notice('reset')),
    snapToGrid: () => edit((latest) => chart.snapStarChartToGrid(latest, shownChapter()), notice('snapped')),
    addRegion: () => {
      edit(chart.addStarChartRegion);
      // The title is read after the edit, from the last region in the list. It can't be passed as
      // `told`, whose text is made before the edit.
      tellChartEdit(notice('region_added', { title: presentation()?.regions.at(-1)?.title }));
    },
    syncBlueprint: () => {
      const chapters = work.current?.chapters;
      // Falls back to the first chapter when the selected index has none. Without any positions
      // the work is left unedited and a warning is shown.
      const positions = transformBlueprintToStarChartPositions(chapters?.[shownChapter()] ?? chapters?.[0]);
      const count = Object.keys(positions).length;
      if (count === 0) return void notify('warning', notice('nothing_to_sync'));
      edit((latest) => chart.placeStarChartNodes(latest, positions), notice('synced', { count }));
    },
  };
}
