import type { PloqChapter, PloqConnection, PloqScene, PloqSnapshot } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { translate } from '#studio/i18n/language.tsx';
import type { DocumentEditMeta } from '../document/commitDocumentEdit.ts';
import type { OpenWork } from '../document/OpenDocument.ts';
import { editHistory } from '../history/editHistory.ts';
import type { EditHistoryManager } from '../history/EditHistoryManager.ts';
import { roundVideoDurationSeconds } from '../media/durationProbe.ts';
import { measureSceneVideo } from '../media/sceneVideo.ts';
import {
  addChapterToSnapshot,
  deleteChapterFromSnapshot,
  reorderChaptersInSnapshot,
  resolveChapterIndexAfterDelete,
  resolveChapterIndexAfterReorder,
  updateChapterDataInSnapshot,
} from './chapters.ts';
import {
  extractClipboard,
  findPasteOffset,
  type NodeClipboardPayload,
  pasteClonedPayloadIntoSnapshot,
} from './clipboard.ts';
import { findStoryNode, type StoryNode } from './connections.ts';
import { describeLostTimes } from './endExits.ts';
import { tellOfLeftOutLayers, tellOfMissingFiles, tellOfMissingVariables } from './foreignCopies.ts';
import { newLengthText } from './newCuts.ts';
import {
  batchUpdateGroupNameInSnapshot,
  batchUpdateZoneMusicInSnapshot,
  buildDeletedNodesSnapshot,
  buildDurationSyncHandlesPatch,
  clearNodePositionsInSnapshot,
  findScene,
  type DeletedNodesRecord,
  insertNodeIntoSnapshot,
  type NodeFields,
  type NodeRequest,
  removeNodesFromSnapshot,
  restoreDeletedNodesIntoSnapshot,
  updateChapterConnectionsInSnapshot,
  updateNodeDataInSnapshot,
  updateNodePositionsInSnapshot,
} from './nodes.ts';

/** `selectedChapterIndex` may be a getter: each edit reads it anew. */
export interface ChapterEditorInput {
  work: OpenWork;
  /** The copied nodes and the folder of their work. Kept when the work closes, for pasting into another one. */
  clipboard: { nodes: NodeClipboardPayload | null; projectRoot?: string | null };
  selectedChapterIndex: number;
  /** Shows a chapter, and deselects the nodes of all others. */
  selectChapter: (index: number) => void;
  selectNodes: (nodeIds: readonly string[]) => void;
  onNodesDeleted?: ((record: DeletedNodesRecord, operationId: string) => void) | undefined;
  onNodesRestoredViaUndo?: ((record: DeletedNodesRecord, operationId: string) => void) | undefined;
}

/** Pass a function if the change depends on the node's present fields, since the drawn node may be outdated. */
export type NodeDataUpdate = NodeFields | ((node: StoryNode) => NodeFields | null);

export interface NodePositionUpdate {
  id: string;
  x: number;
  y: number;
}

export type NodePositionUpdates =
  | readonly NodePositionUpdate[]
  | ((chapter: PloqChapter) => readonly NodePositionUpdate[]);

/** Returns the chapter's new connections. Those between chapters stay as they are when left out. */
export type ConnectionsEdit = (
  chapter: PloqChapter,
  globalConnections: PloqConnection[],
) => { connections: PloqConnection[]; globalConnections?: PloqConnection[] };

type Positions = Parameters<typeof extractClipboard>[3];

const PASTE_STEP = { x: 48, y: 48 };

/** A cover that the studio has made from a video, by its file's name. Others are the author's own. */
const STUDIO_COVER = /^assets\/images\/covers\/(?:cover_|[\da-f]{64}\b)/;

/** Edits the story graph for the canvas, the inspectors and the chapter list, and selects new nodes. */
export class ChapterEditor {
  readonly #input: ChapterEditorInput;
  #shownChapter: { index?: number; unitId?: string | undefined } = {};
  readonly #history: EditHistoryManager;
  readonly #measureVideo: typeof measureSceneVideo;

  constructor(input: ChapterEditorInput, history = editHistory, measureVideo = measureSceneVideo) {
    this.#input = input;
    this.#history = history;
    this.#measureVideo = measureVideo;
  }

  // Nodes

  updateNodeData = (nodeId: string, change: NodeDataUpdate, meta?: DocumentEditMeta): void => {
    const work = this.#work;
    const fields = work && resolveFields(work, nodeId, change);
    if (!fields) return;
    const { nextSnapshot, isVideoAssetChanged } = updateNodeDataInSnapshot(work, nodeId, fields);
    this.#write(nextSnapshot, { description: '修改节点属性', coalesceKey: `node:${nodeId}`, ...meta });
    const before = findScene(work, nodeId);
    if (!isVideoAssetChanged || !before) return;
    void this.#alignToVideo(before, fields.videoAssetId!);
    if (STUDIO_COVER.test(before.coverAssetId ?? '')) void this.#renewCover(before, fields.videoAssetId!);
  };

  /** Replaces a cover that was made from the former video. Until there is a new one, viewers see the old one. */
  async #renewCover({ id, coverAssetId: former }: PloqScene, videoAssetId: string): Promise<void> {
    const { makeCover } = await import('../images/filmCovers.ts');
    const coverAssetId = await makeCover(this.#input.work, videoAssetId).catch(() => null);
    const scene = this.#work && findScene(this.#work, id);
    if (coverAssetId && scene?.videoAssetId === videoAssetId && scene.coverAssetId === former)
      this.updateNodeData(id, { coverAssetId }, { coalesceWindowMs: Infinity });
  }

  /** Fits a scene's length to its new video, and tells the author which exits and loops were cut short. */
  async #alignToVideo(before: PloqScene, videoAssetId: string): Promise<void> {
    const { id: sceneId } = before;
    const { projectRoot } = this.#input.work;
    const seconds = await this.#measureVideo(this.#work?.resources, projectRoot, videoAssetId);
    const scene = this.#work && findScene(this.#work, sceneId);
    if (seconds === 0 || scene?.videoAssetId !== videoAssetId) return;
    const duration = roundVideoDurationSeconds(seconds);
    const handles = scene.handles.length > 0 ? buildDurationSyncHandlesPatch(scene.handles, duration) : {};
    // Lets this change join the undo step of the video, however long the measuring took.
    const meta = { coalesceWindowMs: Infinity };
    this.updateNodeData(sceneId, { duration, totalDuration: duration, ...handles }, meta);
    const losses = describeLostTimes(before, findScene(this.#work!, sceneId)?.handles);
    if (losses) notify('warning', newLengthText([before], duration), { description: losses, duration: 20_000 });
  }

  /** Adds a node and returns its id. */
  addNode = (request: NodeRequest, meta?: DocumentEditMeta): string | undefined => {
    const work = this.#work;
    const { chapterUnitId } = request;
    const index = chapterUnitId
      ? (work?.chapters.findIndex(({ unitId }) => unitId === chapterUnitId) ?? -1)
      : this.#chapterIndex;
    const insertion = work && insertNodeIntoSnapshot(work, index, request);
    if (!insertion) return undefined;
    this.#write(insertion.nextSnapshot, { description: '创建节点', ...meta });
    if (index === this.#chapterIndex) this.#input.selectNodes([insertion.nodeUuid]);
    return insertion.nodeUuid;
  };

  updateChapterConnections = (edit: ConnectionsEdit): void => {
    const work = this.#work;
    const chapter = work?.chapters[this.#chapterIndex];
    if (!chapter) return;
    const { connections, globalConnections } = edit(chapter, work.main.globalConnections);
    const next = updateChapterConnectionsInSnapshot(work, this.#chapterIndex, connections, globalConnections);
    this.#write(next, { description: '变更连线' });
  };

  updateNodePositions = (updates: NodePositionUpdates, meta?: DocumentEditMeta): void => {
    const resolve = ({ chapters }: PloqSnapshot) => {
      if (typeof updates !== 'function') return updates;
      const chapter = chapters[this.#chapterIndex];
      return chapter ? updates(chapter) : [];
    };
    this.#edit((work) => updateNodePositionsInSnapshot(work, resolve(work)), {
      description: '移动节点',
      coalesceKey: 'node-positions',
      ...meta,
    });
  };

  clearNodePositions = (): void => {
    this.#edit((work) => clearNodePositionsInSnapshot(work, this.#chapterIndex), { description: '重置节点坐标' });
  };

  batchUpdateZoneMusic = (
    nodeIds: readonly string[],
    zoneMusic?: Parameters<typeof batchUpdateZoneMusicInSnapshot>[2],
  ): void => {
    this.#edit((work) => batchUpdateZoneMusicInSnapshot(work, nodeIds, zoneMusic), { description: '设置区域音乐' });
  };

  batchUpdateGroupName = (nodeIds: readonly string[], groupName?: string): void => {
    this.#edit((work) => batchUpdateGroupNameInSnapshot(work, nodeIds, groupName), { description: '设置打包分组' });
  };

  // Copies

  copyNodes = (nodeIds: readonly string[], positions: Positions): void => {
    const { clipboard, work } = this.#input;
    const nodes = this.#copy(nodeIds, positions);
    if (nodes) Object.assign(clipboard, { nodes, projectRoot: work.projectRoot });
  };

  pasteNodes = (): string[] => {
    const { clipboard, work } = this.#input;
    const { nodes } = clipboard;
    const nodeIds = this.#paste(nodes);
    if (!nodes || !work.current || nodeIds.length === 0 || clipboard.projectRoot === work.projectRoot) return nodeIds;
    tellOfMissingVariables(work.current, nodes);
    if (work.projectRoot) void tellOfMissingFiles(work.projectRoot, clipboard.projectRoot, nodes);
    return nodeIds;
  };

  duplicateNodes = (nodeIds: readonly string[], positions: Positions): string[] =>
    this.#paste(this.#copy(nodeIds, positions));

  #copy(nodeIds: readonly string[], positions: Positions): NodeClipboardPayload | null {
    return this.#work && extractClipboard(this.#work, this.#chapterIndex, nodeIds, positions);
  }

  #paste(payload: NodeClipboardPayload | null): string[] {
    const work = this.#work;
    const chapter = work?.chapters[this.#chapterIndex];
    if (!work || !chapter || !payload) return [];
    const suffix = translate('canvas.copy_suffix', ' 副本');
    const offset = findPasteOffset(chapter, payload, PASTE_STEP);
    const pasted = pasteClonedPayloadIntoSnapshot(work, this.#chapterIndex, payload, offset, suffix);
    if (!pasted) return [];
    this.#write(pasted.nextSnapshot, { description: '粘贴节点' });
    tellOfLeftOutLayers(work, payload);
    // Select the copies at once, so that what the author types next goes into them, not into the originals.
    this.#input.selectNodes(pasted.newNodeIds);
    return pasted.newNodeIds;
  }

  // Deleting and bringing back

  deleteNode = (nodeId: string): void => this.deleteNodes([nodeId]);

  /** Deletes nodes in one undo step, which has the same id as their entry in the recycle bin. */
  deleteNodes = (nodeIds: readonly string[]): void => {
    const work = this.#work;
    const chapterIndex = this.#chapterIndex;
    const record = work && buildDeletedNodesSnapshot(work, chapterIndex, new Set(nodeIds));
    const operationId = `del-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
    if (!record || !this.#removeNodes(record, operationId)) return;
    let before = work;
    /** The deleted nodes with current file paths: files may have been moved since the deletion. */
    const latest = () => {
      const state = this.#input.work.upToDate(before);
      const index = state.chapters.findIndex(({ unitId }) => unitId === record.chapterUnitId);
      return buildDeletedNodesSnapshot(state, index, new Set(nodeIds)) ?? record;
    };
    this.#history.push({
      id: operationId,
      label: '删除节点',
      operationId,
      undo: () => {
        if (this.restoreDeletedNodes(latest())) this.#input.onNodesRestoredViaUndo?.(record, operationId);
      },
      redo: () => {
        // Keeps changes made to the nodes since the undo.
        before = this.#work ?? before;
        this.#removeNodes(latest(), operationId);
      },
    });
  };

  #removeNodes(record: DeletedNodesRecord, operationId: string): boolean {
    const ids = new Set([...record.scenes, ...record.interactions].map(({ id }) => id));
    const isDone = this.#edit((work) => removeNodesFromSnapshot(work, record.chapterUnitId, ids), {
      description: '删除节点',
      operationId,
      skipHistory: true,
    });
    if (isDone) this.#input.onNodesDeleted?.(record, operationId);
    return isDone;
  }

  restoreDeletedNodes = (record: DeletedNodesRecord): boolean => {
    const restored = this.#work && restoreDeletedNodesIntoSnapshot(this.#work, record);
    if (!restored) return false;
    this.#write(restored.nextSnapshot, { description: '恢复删除节点' });
    return true;
  };

  /** Restores nodes from the recycle bin; undo puts them back there. The undo step of their deletion is dropped. */
  restoreFromRecycleBin = (record: DeletedNodesRecord, operationId: string): boolean => {
    let isRestored = false;
    this.#history.inOneStep(() => {
      isRestored = this.restoreDeletedNodes(record);
      if (!isRestored) return;
      this.#history.push({
        label: '恢复删除节点',
        undo: () => this.#input.onNodesDeleted?.(record, operationId),
        redo: () => this.#input.onNodesRestoredViaUndo?.(record, operationId),
      });
    });
    if (isRestored) this.#history.invalidate((command) => command.operationId === operationId);
    return isRestored;
  };

  // Chapters

  addChapter = (): void => {
    this.#edit(addChapterToSnapshot, { description: '新增章节' });
  };

  deleteChapter = (index: number): void => {
    const next = resolveChapterIndexAfterDelete(this.#chapterIndex, index);
    const isDone = this.#edit((work) => deleteChapterFromSnapshot(work, index), { description: '删除章节' });
    if (isDone) this.#input.selectChapter(next);
  };

  updateChapterData = (index: number, fields: Parameters<typeof updateChapterDataInSnapshot>[2]): void => {
    this.#edit((work) => updateChapterDataInSnapshot(work, index, fields), { description: '修改章节信息' });
  };

  reorderChapters = (draggedIndex: number, hoveredIndex: number): void => {
    const next = resolveChapterIndexAfterReorder(this.#chapterIndex, draggedIndex, hoveredIndex);
    const isDone = this.#edit((work) => reorderChaptersInSnapshot(work, draggedIndex, hoveredIndex), {
      description: '调整章节顺序',
    });
    if (isDone) this.#input.selectChapter(next);
  };

  /** Keeps the same chapter selected when undo, redo or a tool moves chapters; if it is gone, the nearest one. */
  refreshSelectedChapter = (): void => {
    const chapters = this.#work?.chapters ?? [];
    const { index, unitId } = this.#shownChapter;
    if (index === this.#chapterIndex) {
      const movedTo = chapters.findIndex((chapter) => chapter.unitId === unitId);
      this.#input.selectChapter(movedTo >= 0 ? movedTo : Math.max(0, Math.min(index, chapters.length - 1)));
    }
    this.#shownChapter = { index: this.#chapterIndex, unitId: chapters[this.#chapterIndex]?.unitId };
  };

  get #work(): PloqSnapshot | null {
    return this.#input.work.current;
  }

  get #chapterIndex(): number {
    return this.#input.selectedChapterIndex;
  }

  /** Returns false if the operation wasn't possible. */
  #edit(operation: (work: PloqSnapshot) => PloqSnapshot | null, meta: DocumentEditMeta): boolean {
    const next = this.#work && operation(this.#work);
    if (next) this.#write(next, meta);
    return next !== null;
  }

  #write(snapshot: PloqSnapshot, meta: DocumentEditMeta): void {
    this.#input.work.edit(() => snapshot, meta);
  }
}

function resolveFields(work: PloqSnapshot, nodeId: string, change: NodeDataUpdate): NodeFields | null {
  if (typeof change !== 'function') return change;
  const node = findNode(work, nodeId);
  return node ? change(node) : null;
}

function findNode(work: PloqSnapshot | null, nodeId: string): StoryNode | undefined {
  return work?.chapters.map((chapter) => findStoryNode(chapter, nodeId)).find((found) => found !== undefined);
}
