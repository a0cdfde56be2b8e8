/** Lists a project's media, and where the work uses them. */
import {
  EndingTypeSchema,
  logicalAssetPath,
  nameKey,
  type PloqAssetEntry,
  type PloqAssetFolder,
  type PloqSnapshot,
  type UniversalStageData,
} from '#schema';
import { groupBy } from '#core';
import { parseJson } from '#studio/platform/parseJson.ts';
import { readAllRecycleBinEntries } from '#studio/state/edits/recycleBin.ts';
import {
  remapAssetReferences,
  remapDetachedReferences,
  visitStageMediaVariableAssets,
  walkAssetIdFields,
} from '#studio/state/export/assetReferences.ts';
import { loadPackagingConfig } from '#studio/state/export/packagingConfig.ts';
import { suffixOf } from '#studio/state/files/assetFiles.ts';
import { assertReadableProjectPath, isUnderAgentWritableRoot } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { toProjectFileUrl } from '#studio/state/saving/projectFileUrl.ts';
import { extractAssetReferences } from '#studio/state/stages/stickerMedia.ts';
import { listProjectFiles } from '../projectTree.ts';
import { classifyMediaKind, MEDIA_KINDS, type MediaKind } from './mediaKinds.ts';

export interface ListedAsset {
  path: string;
  kind: MediaKind;
}

/**
 * Flattens a folder tree, with a folder's own assets before those of its children. A missing
 * folder gives an empty list.
 */
const entriesOf = (folder: PloqAssetFolder | undefined): PloqAssetEntry[] =>
  folder ? [...folder.assets, ...folder.children.flatMap(entriesOf)] : [];

/**
 * The kind comes from the pool's folder (videos, images, audios), not from the ending of the file.
 */
const poolOf = ({ resources }: PloqSnapshot) =>
  MEDIA_KINDS.flatMap((kind) => entriesOf(resources?.[`${kind}s`]).map((entry) => ({ entry, kind })));

/**
 * Backslashes are turned before leading slashes are cut, so a path that starts with a backslash
 * loses it too.
 */
const tidy = (path: string) => logicalAssetPath(path.trim()).replaceAll('\\', '/').replace(/^\/+/, '');
/**
 * For comparison only: two spellings of a path that differ in case or Unicode form get one key.
 * Results keep the original spelling.
 */
const keyOf = (path: string) => nameKey(tidy(path));
/**
 * Takes the first of these that isn't empty; || rather than ?? makes an empty string fall through
 * to the next.
 */
const locatorOf = ({ ossKey, url, name, id }: PloqAssetEntry) => tidy(ossKey || url || name || id);

/** Lists the media files below a folder, then the others that the work's resource pool names. */
export async function listMediaAssets(
  wanted: MediaKind | 'all',
  subDir: string,
  context: StudioExecutionContext,
): Promise<ListedAsset[]> {
  const files = await listProjectFiles(context.fs, assertReadableProjectPath(subDir));
  const known = new Set(files.map(({ path }) => nameKey(path)));
  const listed: { path: string; kind: MediaKind | 'other' }[] = files.map(({ path }) => ({
    path,
    kind: classifyMediaKind(path),
  }));
  // Each path is added to `known` as the loop goes, so a pool entry is skipped if a file or an
  // earlier entry has the same key.
  for (const { entry, kind } of poolOf(context.getSnapshot())) {
    const path = locatorOf(entry);
    if (path && !known.has(nameKey(path))) listed.push({ path, kind });
    known.add(nameKey(path));
  }
  // Files of kind 'other' are dropped even when all kinds are wanted, which is what lets the
  // result narrow to ListedAsset.
  const isWanted = (asset: (typeof listed)[number]): asset is ListedAsset =>
    asset.kind !== 'other' && (wanted === 'all' || asset.kind === wanted);
  return listed.filter(isWanted);
}

interface AssetUse {
  /** -1 outside the chapters. */
  chapterIndex: number;
  /**
   * Outside the chapters this is a fixed word, such as 'main' or 'variables', instead of a unit
   * id.
   */
  chapterUnitId: string;
  nodeId: string;
  nodeName: string;
  field: string;
}

type Place = Omit<AssetUse, 'field'>;

const outside = (chapterUnitId: string, nodeId: string, nodeName: string): Place => ({
  chapterIndex: -1,
  chapterUnitId,
  nodeId,
  nodeName,
});

/**
 * Collects single uses into `found`, then groups them by path. Covers, stages, media variables and
 * scene videos come first under field names of their own; a final walk over the nodes adds what
 * those passes missed.
 */
export function findReferencedAssets(snapshot: PloqSnapshot): { path: string; usedBy: AssetUse[] }[] {
  const found: { path: string; use: AssetUse }[] = [];
  // Blank references are ignored and others are trimmed, so that grouping isn't split by stray
  // spaces.
  const record = (path: string, place: Place, field: string) => {
    if (path.trim()) found.push({ path: path.trim(), use: { ...place, field } });
  };
  const recordStage = (stage: UniversalStageData | undefined, place: Place) => {
    for (const entity of stage?.entities ?? []) {
      for (const path of extractAssetReferences(entity)) record(path, place, `stage.entities.${entity.id}`);
    }
  };
  const { meta, loadingScreen } = snapshot.main;
  const chapters = snapshot.chapters.map((chapter, chapterIndex) => ({
    ...chapter,
    // Binds the chapter's index and unit id, so the loops below need to pass just the node.
    at: (nodeId: string, nodeName: string): Place => ({
      chapterIndex,
      chapterUnitId: chapter.unitId,
      nodeId,
      nodeName,
    }),
  }));

  record(meta.gameCoverAssetId, outside('main', 'meta', '工程封面'), 'gameCoverAssetId');
  record(meta.gameVideoAssetId, outside('main', 'meta', '工程启动视频'), 'gameVideoAssetId');
  recordStage(loadingScreen?.stage, outside('main', 'loading', '开始画面'));
  for (const { scenes, interactions, at } of chapters) {
    for (const { id, label, endingStage } of scenes) {
      for (const slot of EndingTypeSchema.options) recordStage(endingStage?.[slot], at(id, label));
    }
    for (const { id, label, stage, pluginStages } of interactions) {
      // Stages that plugins keep for the node are searched like its own.
      for (const each of [stage, ...Object.values(pluginStages)]) recordStage(each, at(id, label));
    }
  }
  visitStageMediaVariableAssets(snapshot, (path) =>
    record(path, outside('variables', 'media-bindings', '舞台媒体变量'), 'mediaVariable.defaultValue'),
  );
  for (const { unitId, title, label, coverImageAssetId, scenes, at } of chapters) {
    record(coverImageAssetId, at(unitId, title || label), 'coverImageAssetId');
    for (const scene of scenes) record(scene.videoAssetId, at(scene.id, scene.label || scene.number), 'videoAssetId');
  }
  // All other media of the nodes, such as music and sounds.
  const listed = new Set(found.map(({ path, use }) => `${use.nodeId} ${path}`));
  // `listed` holds the uses found before this walk. A scene 'a' with the video video/a.mp4 is in
  // it already, so the walk skips that pair but still records the scene's cover. The node id is
  // part of the key, since another node may use the same path.
  for (const { scenes, interactions, at } of chapters) {
    for (const node of [...scenes, ...interactions]) {
      walkAssetIdFields(node, (path, field = '') => {
        if (!listed.has(`${node.id} ${path}`)) record(path, at(node.id, node.label), field);
      });
    }
  }
  // Groups by the exact text, not by keyOf: two spellings of one file make two entries.
  return Array.from(
    groupBy(found, ({ path }) => path),
    ([path, uses]) => ({ path, usedBy: uses.map(({ use }) => use) }),
  );
}

/** Reads records outside the story that refer to media: packaging settings, deleted nodes and stage presets. */
async function readRecordsBeside({ fs, projectRoot }: StudioExecutionContext): Promise<unknown[]> {
  // Presets are found by name anywhere in the project; 'x.stage-preset.json' matches as well.
  const presets = (await listProjectFiles(fs, '')).filter(({ name }) => name.endsWith('-preset.json'));
  const texts = await Promise.all(presets.map(({ path }) => fs.readTextFileIfExists(path)));
  return [
    await loadPackagingConfig(projectRoot),
    await readAllRecycleBinEntries(projectRoot),
    ...texts.map((text) => parseJson(text)),
  ];
}

/** Finds media that nothing uses. They may then be deleted, so a file counts as used if any field refers to it. */
export async function findOrphanAssets(context: StudioExecutionContext): Promise<{ path: string; ext: string }[]> {
  const listed = await listMediaAssets('all', '', context);
  const beside = await readRecordsBeside(context);
  // Taken after the files and records were read, so that edits made during those waits still count
  // as uses.
  const snapshot = context.getSnapshot();
  // Seeds the set with the assets of runtime extensions. Without extensions the argument is
  // undefined, which gives an empty set.
  const used = new Set(snapshot.runtimeExtensions?.flatMap(({ assets }) => Object.values(assets).map(keyOf)));
  // The two remap functions serve as walkers here: the callback notes every reference it is handed
  // and returns nothing.
  const use = (reference: string) => void used.add(keyOf(reference));
  remapAssetReferences(snapshot, use);
  remapDetachedReferences(beside, use);
  for (const { entry } of poolOf(snapshot)) {
    if (used.has(keyOf(entry.id))) used.add(keyOf(locatorOf(entry))).add(keyOf(entry.url ?? ''));
  }
  // Media of extensions under development aren't listed, since their code may use them.
  return listed
    .filter(({ path }) => !used.has(keyOf(path)) && !isUnderAgentWritableRoot(path))
    .map(({ path }) => ({ path, ext: suffixOf(path) }));
}

/**
 * The path check runs on the logical path, so references with the game-asset scheme are accepted
 * too.
 */
export const resolveLocalUrl = (relativePath: string, { projectRoot }: StudioExecutionContext): string =>
  toProjectFileUrl(projectRoot, assertReadableProjectPath(logicalAssetPath(relativePath)));
