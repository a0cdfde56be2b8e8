/** Operations on the work as a whole: its metadata, star map and export summary. */
import type { PloqButtonConfig, PloqChapter, PloqLoadingScreen, PloqMeta, PloqSnapshot } from '#schema';
import { withMeta } from '#studio/state/document/metaEdits.ts';
import { walkAssetIdFields } from '#studio/state/export/assetReferences.ts';
import { assertMediaReference } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { changeStarChartOrientation, patchStarMap } from '#studio/state/star-map/edits.ts';
import { givenFields } from '../givenFields.ts';
import { workTitle } from '../graph/reading.ts';
import { replaceStage } from '../readings.ts';
import { validateProjectHealth } from './health.ts';

export function getMeta(snapshot: PloqSnapshot) {
  const { meta, loadingScreen } = snapshot.main;
  return {
    title: workTitle(snapshot),
    bundleId: meta.bundleId,
    description: meta.synopsisText,
    orientation: meta.screenOrientation,
    cover: meta.gameCoverAssetId,
    longPressSpeed: meta.longPressSpeed,
    loadingScreen,
    chaptersCount: snapshot.chapters.length,
  };
}

interface MetaUpdate extends Partial<Pick<PloqMeta, 'title' | 'longPressSpeed'>> {
  description?: string;
  cover?: string;
  loadingScreen?: Pick<PloqLoadingScreen, 'stage'>;
}

export function updateMeta(params: MetaUpdate, context: StudioExecutionContext) {
  const { title, description: synopsisText, cover: gameCoverAssetId, longPressSpeed } = params;
  const given = givenFields({
    title,
    synopsisText,
    gameCoverAssetId,
    longPressSpeed,
    loadingScreen: params.loadingScreen,
  });
  const { loadingScreen, ...fields } = walkAssetIdFields(given, assertMediaReference);
  const update = () =>
    context.edit(
      (work) => {
        const main = loadingScreen ? { ...work.main, loadingScreen } : work.main;
        return withMeta({ ...work, main }, { ...main.meta, ...fields });
      },
      { description: '更新工程基础元数据' },
    );
  if (loadingScreen) replaceStage('loading', context, update);
  else update();
  return { success: true };
}

export function getStarMapConfig({ variables: { starMap } }: PloqSnapshot) {
  const { name, visible, buttonMode, progressColor, lineType, nodeShowLabel, lockedHidden } = starMap;
  const { lockedChapterHidden, presentation } = starMap;
  return {
    name,
    visible,
    buttonMode,
    progressColor,
    lineType,
    nodeShowLabel,
    lockedHidden,
    lockedChapterHidden,
    presentation,
    fullConfig: starMap,
  };
}

type StarMapUpdate = Partial<PloqButtonConfig> & { orientation?: 'horizontal' | 'vertical' };

export function updateStarMapConfig(params: StarMapUpdate, context: StudioExecutionContext) {
  const given = givenFields(params);
  const { orientation, ...fields } = given;
  context.commitSnapshotPatch(
    (work) => {
      work.variables = patchStarMap(work, fields);
      if (orientation) work.variables = changeStarChartOrientation(work, orientation);
    },
    { description: '更新星路图故事线样式配置' },
  );
  return { success: true, changedFields: Object.keys(given) };
}

export async function getPloqExportSummary(context: StudioExecutionContext) {
  const snapshot = context.getSnapshot();
  const { chapters, main, variables } = snapshot;
  const { passed, issues } = await validateProjectHealth(context);
  const total = (list: keyof Pick<PloqChapter, 'scenes' | 'interactions' | 'connections'>) =>
    chapters.reduce((sum, chapter) => sum + chapter[list].length, 0);
  const errorsCount = issues.filter(({ severity }) => severity === 'error').length;
  return {
    title: workTitle(snapshot),
    readyForExport: passed,
    chaptersCount: chapters.length,
    totalScenes: total('scenes'),
    totalInteractions: total('interactions'),
    totalConnections: total('connections') + main.globalConnections.length,
    variablesCount: variables.importantInfo.length,
    propsCount: variables.props.length,
    themesCount: main.themes.length,
    warningsCount: issues.length - errorsCount,
    errorsCount,
    issues,
  };
}
