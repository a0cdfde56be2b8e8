/** New nodes of the story graph: their defaults, their place on the canvas and the connection that leads to them. */
import {
  createStageBranch,
  type InteractionLayout,
  type PloqCanvasPosition,
  type PloqChapter,
  type PloqInteraction,
  PloqInteractionSchema,
  type PloqScene,
  PloqSceneSchema,
  type PloqSnapshot,
  resolveActiveTheme,
} from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { newBranchName } from './branches.ts';
import { findStoryNode, replaceVisibleCanvasConnection } from './connections.ts';
import { createEndExit, resolveSourceHandle, round2 } from './endExits.ts';
import { interactionNodeSize, placeCreatedNode, sceneNodeSize } from './placement.ts';
import { makeIdFactory, makeNumbering } from './ids.ts';
import type { NodeFields } from './nodes.ts';
import { enforceSingleEntry, ensureFallbackEntry, withoutOpeningVictory } from './sceneRoles.ts';

export type InitialNodeFields = Omit<NodeFields, 'id' | 'unitId' | 'canvasPosition'> & {
  /** The file name of the scene's video or picture, which names the scene when there is no label. */
  videoAssetName?: string;
};

interface NewNode {
  chapter: PloqChapter;
  nodeUuid: string;
  nodePos?: PloqCanvasPosition;
  initialFields?: InitialNodeFields | undefined;
}

const DEFAULT_SECONDS = 15;

export function buildNewSceneNode({ chapter, nodeUuid, nodePos, initialFields }: NewNode): PloqScene {
  const { videoAssetName, ...fields } = initialFields ?? {};
  const given = fields.totalDuration;
  const totalDuration = typeof given === 'number' && given > 0 ? round2(given) : DEFAULT_SECONDS;
  const number = makeNumbering(chapter.scenes)();
  const label =
    fields.label ||
    withoutExtension(videoAssetName || baseName(fields.videoAssetId)) ||
    translate('canvas.new.scene', '新视频场景 {number}', { number });
  const scene = PloqSceneSchema.parse({
    id: nodeUuid,
    unitId: chapter.unitId,
    number,
    label,
    slugline: label,
    totalDuration,
    handles: [createEndExit(nodeUuid, totalDuration)],
    isEntry: chapter.scenes.length === 0,
    ...(nodePos && { canvasPosition: nodePos }),
  });
  return { ...scene, ...(withValues({ ...fields, label }) as Partial<PloqScene>), totalDuration };
}

function baseName(path = ''): string {
  return path.slice(path.lastIndexOf('/') + 1);
}

function withoutExtension(name: string): string {
  return name.replace(/\.[^./]+$/, '');
}

function withValues<T extends object>(fields: T): Partial<T> {
  const given = Object.entries(fields).filter(([, value]) => value !== undefined && value !== null);
  return Object.fromEntries(given) as Partial<T>;
}

export function buildNewInteractionNode({
  chapter,
  nodeUuid,
  nodePos,
  initialFields,
  themeLayout,
}: NewNode & { themeLayout?: InteractionLayout | undefined }): PloqInteraction {
  const number = makeNumbering(chapter.interactions)();
  const label = initialFields?.label || translate('canvas.new.interaction', '新交互分流 {number}', { number });
  const { output, button } = createStageBranch({ name: newBranchName(1), themeLayout });
  const interaction = PloqInteractionSchema.parse({
    id: nodeUuid,
    unitId: chapter.unitId,
    label,
    number,
    slugline: label,
    choicePrompt: '',
    options: [],
    stage: { entities: [button], outputs: [output] },
    ...(nodePos && { canvasPosition: nodePos }),
  });
  return { ...interaction, ...(withValues({ ...initialFields, label }) as Partial<PloqInteraction>) };
}

export interface NodeRequest {
  kind: 'scene' | 'interaction';
  /** The shown chapter by default. A long import names the chapter in which it began. */
  chapterUnitId?: string | undefined;
  /** The exit that the node continues. */
  connectFrom?: { nodeId: string; handleId?: string | null } | undefined;
  position?: PloqCanvasPosition | undefined;
  fields?: InitialNodeFields | undefined;
}

export interface NodeInsertion {
  nextSnapshot: PloqSnapshot;
  nodeUuid: string;
}

export function insertNodeIntoSnapshot(
  snapshot: PloqSnapshot,
  chapterIndex: number,
  { kind, connectFrom, position, fields: initialFields }: NodeRequest,
): NodeInsertion | null {
  const chapter = snapshot.chapters[chapterIndex];
  if (!chapter) return null;
  // The node to connect from may have been deleted while a video was imported for the new one.
  const mount = connectFrom && findStoryNode(chapter, connectFrom.nodeId) ? connectFrom : undefined;
  const nodeUuid = makeIdFactory(allNodeIds(snapshot))(kind === 'scene' ? 'sc' : 'nt');
  const nodePos = placeCreatedNode(chapter, mount?.nodeId, position, {
    handleId: mount?.handleId ?? undefined,
    size:
      kind === 'scene'
        ? sceneNodeSize()
        : interactionNodeSize(initialFields?.stage?.outputs?.length ?? 1, Boolean(initialFields?.videoAssetId)),
  });
  const node = { chapter, nodeUuid, nodePos, initialFields };
  const themeLayout = resolveActiveTheme(snapshot.main.themes)?.layout;

  let next: PloqChapter =
    kind === 'interaction'
      ? { ...chapter, interactions: [...chapter.interactions, buildNewInteractionNode({ ...node, themeLayout })] }
      : { ...chapter, scenes: withNewScene(chapter.scenes, buildNewSceneNode(node)) };
  if (mount) next = connect(next, mount.nodeId, mount.handleId, nodeUuid);
  return { nextSnapshot: { ...snapshot, chapters: snapshot.chapters.with(chapterIndex, next) }, nodeUuid };
}

export function allNodeIds({ chapters }: PloqSnapshot): Pick<Set<string>, 'has'> {
  return { has: (id) => chapters.some((chapter) => findStoryNode(chapter, id)) };
}

/** Adds a scene. If it is an entry, the old entry loses that role. Without any entry, the first scene gets the role. */
export function withNewScene(scenes: readonly PloqScene[], scene: PloqScene): PloqScene[] {
  const all = [...scenes, scene];
  return scene.isEntry ? enforceSingleEntry(all, scene.id) : ensureFallbackEntry(all);
}

function connect(chapter: PloqChapter, source: string, handleId: string | null | undefined, target: string) {
  const { scenes, handleId: sourceHandle } = resolveSourceHandle(chapter.scenes, source, handleId);
  const connection = { source, sourceHandle, target };
  const ready = { ...chapter, scenes: withoutOpeningVictory(scenes, [connection]) };
  return { ...ready, connections: replaceVisibleCanvasConnection(ready, connection) };
}
