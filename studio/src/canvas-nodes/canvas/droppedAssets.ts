/*
 * Makes scenes from media dropped on the canvas, whether from the cloud, the project or the
 * computer. readDroppedAssets copies the data out during the event, and dropOnCanvas then hands
 * them to one branch according to what they hold. Several project media and files from the
 * computer meet in makeScenes, which lays them out as one row; files are first copied into the
 * project. Work that waits uses props read at the drop, so that its scenes go to the chapter shown
 * then. Results, skipped files and failures are told by notices.
 */
import type { XYPosition } from '@xyflow/react';
import type { PloqChapter } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { firstNames, joined, translate } from '#studio/i18n/language.tsx';
import { readDraggedPaths, SEVERAL_MIME } from '#studio/layout/assets/assetDrag.ts';
import { getProjectBridge, isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { chapterNodeRects, PLACEMENT_MARGIN, rectsOverlap } from '#studio/state/edits/placement.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { toPosixRelative } from '#studio/state/files/projectPaths.ts';
import { measureSceneVideo } from '#studio/state/media/sceneVideo.ts';
import { getVisibleCanvasChapter, NODE_H, NODE_W } from '../graph/model.ts';
import { adviseFormat } from '../media/assetDrop.ts';
import { attachCloudAsset, readCloudAsset } from '../media/cloudAsset.ts';
import { classifyCloudMedia } from '../media/mediaKinds.ts';
import type { LiveCanvas } from './liveCanvas.ts';
import { showNewNodes } from './nodesInView.ts';
import type { CanvasProps } from './props.ts';

const isVideo = (path: string) => classifyCloudMedia(path) === 'video';
/**
 * An SVG is classed as an image but refused here, so it ends up among the skipped files.
 */
const isSceneMedium = (path: string) =>
  isVideo(path) || (classifyCloudMedia(path) === 'image' && !path.toLowerCase().endsWith('.svg'));

/** The distance from one scene to the next when several files are dropped together. */
const FILE_STEP = { x: NODE_W + 50, y: 20 };
/**
 * Used while the canvas has no flow instance to convert the pointer's place.
 */
const FALLBACK_POSITION = { x: 200, y: 200 };

interface DroppedAssets {
  /** The path in the project, for the work's own media. */
  assetId: string;
  name: string;
  /** Seconds; 0 when the drag names no length. */
  duration: number;
  /**
   * Null for anything that is neither, which dropProjectAsset reports as skipped.
   */
  kind: 'video' | 'image' | null;
  /** The paths in the project, for several of the work's own media. */
  assetIds: readonly string[];
  cloudAsset: string;
  files: File[];
}

/** Reads what is dropped. Call it during the drop event, after which the data are gone. */
export function readDroppedAssets(data: DataTransfer): DroppedAssets | null {
  const assetId = data.getData('text/vts-asset-id');
  const cloudAsset = data.getData('text/vts-cloud-asset');
  const files = [...data.files];
  const assetIds = readDraggedPaths(data, SEVERAL_MIME);
  if (!assetId && !cloudAsset && assetIds.length === 0 && files.length === 0) return null;
  // The kind is part of the type's name, so it is looked up in the list of types and not read as
  // data.
  const isMarked = (kind: string) => data.types.includes(`text/vts-asset-kind-${kind}`);
  // A videos marker wins over the file name. Without it, a path classed as video stays a video
  // even if it is marked as an image, and the images marker decides only for the rest.
  const kind = isMarked('videos') ? 'video' : classifyCloudMedia(assetId);
  return {
    assetId,
    name: data.getData('text/vts-asset-name'),
    duration: Number.parseFloat(data.getData('text/vts-asset-duration')) || 0,
    kind: kind === 'video' ? kind : isMarked('images') || kind === 'image' ? 'image' : null,
    assetIds,
    cloudAsset,
    files,
  };
}

export async function dropOnCanvas(canvas: LiveCanvas, assets: DroppedAssets, pointer: XYPosition): Promise<void> {
  const point = canvas.flow.get()?.screenToFlowPosition(pointer);
  // Moves the corner by half a card, so that the card's middle lies under the pointer.
  const position = point ? { x: point.x - NODE_W / 2, y: point.y - NODE_H / 2 } : FALLBACK_POSITION;
  // The order matters when a drag carries more than one kind of data: the first match is used and
  // the others are ignored.
  if (assets.cloudAsset) return dropCloudAsset(canvas, assets.cloudAsset, position);
  if (assets.assetId) return dropProjectAsset(canvas, assets, position);
  if (assets.assetIds.length > 0) return dropProjectAssets(canvas, assets.assetIds, position);
  return dropFiles(canvas, assets.files, position);
}

async function dropCloudAsset(canvas: LiveCanvas, text: string, position: XYPosition): Promise<void> {
  const { projectRoot, editor } = canvas.props();
  if (!projectRoot)
    return void notify('error', translate('canvas.card.cloud_needs_project', '云素材需要桌面端工程环境'));
  const item = readCloudAsset(text, projectRoot);
  if (!item) return undefined;
  const kind = classifyCloudMedia(item.baseName + item.ext);
  if (kind !== 'video' && kind !== 'image') {
    return void notify(
      'error',
      translate('canvas.drop.only_pictures', '画布只接受视频/图片云素材：{name}', { name: item.label }),
    );
  }
  // The scene is made before its medium is attached, because the path that arrives later is
  // written to the node by this id.
  const nodeId = editor.addNode({ kind: 'scene', position, fields: { videoAssetName: item.baseName } });
  if (!nodeId) return undefined;
  return attachCloudAsset({
    item,
    nodeId,
    // A video's path goes into the scene's video and a picture's into its cover.
    apply: (path) => editor.updateNodeData(nodeId, kind === 'video' ? { videoAssetId: path } : { coverAssetId: path }),
  });
}

async function dropProjectAsset(
  canvas: LiveCanvas,
  { assetId, name, duration, kind }: DroppedAssets,
  position: XYPosition,
): Promise<void> {
  const shown = canvas.props();
  const { editor } = shown;
  // Read before the wait for the video's length, during which another chapter may be opened.
  const chapterUnitId = getVisibleCanvasChapter(shown.snapshot)?.unitId;
  if (kind === 'video') {
    // A length of 0 counts as not given, so the file itself is measured.
    const totalDuration = duration || (await measureVideo(shown, assetId));
    const fields = { videoAssetId: assetId, videoAssetName: name, ...lasting(totalDuration) };
    editor.addNode({ kind: 'scene', chapterUnitId, position, fields });
    notify('success', translate('canvas.drop.made_video', '已生成场景并关联视频: {name}', { name: name || assetId }));
  } else if (kind === 'image') {
    editor.addNode({ kind: 'scene', position, fields: { coverAssetId: assetId, videoAssetName: name } });
    notify('success', translate('canvas.drop.made_cover', '已生成场景并绑定封面: {name}', { name: name || assetId }));
  } else tellOfLeftOut([assetId]);
}

/**
 * Rounds to hundredths, so 12.3456 becomes 12.35. For 0 the field is left out, so that no scene
 * claims a length of zero.
 */
const lasting = (seconds: number) => (seconds > 0 ? { totalDuration: Math.round(seconds * 100) / 100 } : {});

function measureVideo({ projectRoot, snapshot }: CanvasProps, assetId: string): Promise<number> {
  return measureSceneVideo(snapshot?.resources, projectRoot, assetId);
}

async function dropProjectAssets(canvas: LiveCanvas, assetIds: readonly string[], position: XYPosition): Promise<void> {
  tellOfLeftOut(assetIds.filter((path) => !isSceneMedium(path)));
  const count = await makeScenes(canvas, canvas.props(), assetIds.filter(isSceneMedium), position);
  if (count > 0) notify('success', translate('canvas.drop.made_several', '已用 {count} 个素材生成场景节点', { count }));
}

async function dropFiles(canvas: LiveCanvas, files: readonly File[], position: XYPosition): Promise<void> {
  // The props are read before the files are copied, since the author may go to another chapter or work meanwhile.
  const shown = canvas.props();
  const { projectRoot } = shown;
  // Copying files needs both a project folder and the desktop bridge, and without either the drop
  // ends with no notice.
  if (!projectRoot || !isDesktopRuntime()) return;
  const bridge = getProjectBridge();
  const dropped = files.map((file) => bridge.getPathForFile(file));
  const paths = dropped.filter(isSceneMedium);
  const forPool = translate('canvas.drop.for_pool', '其他文件和文件夹请拖到左侧的「作品与资产」。');
  tellOfLeftOut(
    dropped.filter((path) => !isSceneMedium(path)),
    forPool,
  );
  if (paths.length === 0) return;
  try {
    const imported = await bridge.importPaths(paths, projectRoot);
    // Scenes refer to media by their path within the project: with the root /work, /work/port.jpg
    // becomes port.jpg.
    const assetIds = imported.paths.map((path) => toPosixRelative(path, projectRoot));
    const count = await makeScenes(canvas, shown, assetIds, position);
    if (count > 0)
      notify('success', translate('canvas.drop.made_all', '已导入 {count} 个素材并生成场景节点', { count }));
    // An import can succeed in part, so failures are told in addition to the scenes made from the
    // other files.
    if (imported.failures.length > 0) {
      const names = imported.failures.map(({ path }) => fileNameOf(path));
      notifyFailure(joined(names));
    }
  } catch (error) {
    // Also reached when measuring or adding a scene throws, not just when the copying does.
    notifyFailure(errorText(error));
  }
}

/** Names skipped files, since the author would otherwise think that all were used. */
function tellOfLeftOut(paths: readonly string[], description = ''): void {
  if (paths.length === 0) return;
  const names = firstNames(paths.map(fileNameOf), 8);
  // Advice that fits the skipped formats takes precedence over the caller's description.
  notify('warning', translate('canvas.drop.left_out', '画布只接受视频和图片，已跳过：{names}', { names }), {
    description: adviseFormat(paths) || description,
    duration: 15_000,
  });
}

/**
 * Numbers the drops, so that the edits of two drops never share a coalesceKey.
 */
let drops = 0;

/** Makes a row of scenes in the shown chapter, one for each file. Returns how many, without unreadable videos. */
async function makeScenes(
  canvas: LiveCanvas,
  shown: CanvasProps,
  assetIds: readonly string[],
  position: XYPosition,
): Promise<number> {
  const chapter = getVisibleCanvasChapter(shown.snapshot);
  // Room is sought once for the full row, before any video is measured, so that the places don't
  // depend on how long measuring takes.
  const start = findRoomForRow(chapter, assetIds.length, position);
  const unreadable: string[] = [];
  let count = 0;
  // The endless window keeps the scenes of a drop together even when measuring a video takes long
  // between two of them.
  const oneStep = { coalesceKey: `drop:${++drops}`, coalesceWindowMs: Infinity };
  // Videos are measured one after another, which keeps the scenes in the order of the files.
  for (const [index, assetId] of assetIds.entries()) {
    const videoAssetName = fileNameOf(assetId);
    // Three cases follow from this value: undefined means a picture, 0 a video that couldn't be
    // read, and more than 0 its length.
    const seconds = isVideo(assetId) ? await measureVideo(shown, assetId) : undefined;
    if (seconds === 0) unreadable.push(videoAssetName);
    // An unreadable video still gets its scene and its path, but no length. It is named in the
    // warning and left out of the count.
    const media = seconds === undefined ? { coverAssetId: assetId } : { videoAssetId: assetId, ...lasting(seconds) };
    const place = { x: start.x + index * FILE_STEP.x, y: start.y + index * FILE_STEP.y };
    const fields = { ...media, videoAssetName };
    const id = shown.editor.addNode(
      { kind: 'scene', chapterUnitId: chapter?.unitId, position: place, fields },
      oneStep,
    );
    if (id && seconds !== 0) count++;
    // Only the first scene is shown, and at once, without waiting for the videos after it.
    if (id && index === 0) showNewNodes(canvas, [id]);
  }
  if (unreadable.length > 0)
    notify(
      'warning',
      translate('canvas.card.unreadable', '视频无法读取，文件可能已损坏: {name}', { name: joined(unreadable) }),
    );
  return count;
}

const notifyFailure = (reason: string): void =>
  void notify('error', translate('canvas.drop.failed', '导入素材失败: {reason}', { reason }));

/** Finds the nearest free place above or below for the whole row. Placed one by one, its scenes would be scattered. */
function findRoomForRow(chapter: PloqChapter | null, count: number, { x, y }: XYPosition): XYPosition {
  const taken = chapter ? chapterNodeRects(chapter) : [];
  // Keeps the box at least one card in size when no files are left.
  const steps = Math.max(0, count - 1);
  const row = { x, width: NODE_W + steps * FILE_STEP.x, height: NODE_H + steps * FILE_STEP.y };
  const isFree = (top: number) => !taken.some((rect) => rectsOverlap({ ...row, y: top }, rect));
  // Each taken card offers two places, one just below it and one just above, both with the margin
  // between.
  const tops = taken.flatMap((rect) => [
    rect.y + rect.height + PLACEMENT_MARGIN,
    rect.y - row.height - PLACEMENT_MARGIN,
  ]);
  // The wished height has distance 0 and so comes first. With y at 300 and tops of 340 and 180,
  // the order tried is 300, 340, 180.
  const nearest = [y, ...tops].toSorted((a, b) => Math.abs(a - y) - Math.abs(b - y));
  return { x, y: nearest.find(isFree) ?? y };
}
