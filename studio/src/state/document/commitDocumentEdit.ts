import type { PloqSnapshot } from '#schema';
import { editHistory, type EditHistoryManager } from '../history/index.ts';

export interface DocumentEditMeta {
  /** Names the undo step. */
  description?: string | undefined;
  /** Consecutive edits with the same key become one undo step. */
  coalesceKey?: string | undefined;
  /** How soon after the last of them, in place of a moment. */
  coalesceWindowMs?: number | undefined;
  /** Ties the undo step to an operation that may make it void later. */
  operationId?: string | undefined;
  /** For writers that record their own steps. */
  skipHistory?: boolean | undefined;
  /** It can't be taken back, so it is no step, and is made to every earlier state that comes back too. */
  isLasting?: boolean | undefined;
}

export interface DocumentEdit {
  before: PloqSnapshot | null;
  after: PloqSnapshot | null;
  meta?: DocumentEditMeta | undefined;
  /** Makes a snapshot the current document. */
  apply: (snapshot: PloqSnapshot | null) => void;
  getCurrent?: (() => PloqSnapshot | null) | undefined;
}

const MERGE_WINDOW_MS = 1200;

/** Every edit of the open work passes here: it is recorded for undo and then applied. */
export function commitDocumentEdit(edit: DocumentEdit, history: EditHistoryManager = editHistory): void {
  const { before, after, meta, apply } = edit;
  const isRecordable = before && after && before !== after && !meta?.skipHistory && !meta?.isLasting;
  if (isRecordable && !history.shouldSuppressPush()) recordStep({ ...edit, before, after }, history);
  apply(after);
}

function recordStep(
  { before, after, meta, apply, getCurrent }: DocumentEdit & { before: PloqSnapshot; after: PloqSnapshot },
  history: EditHistoryManager,
): void {
  const afterId = bundleIdOf(after);
  const beforeId = bundleIdOf(before);
  const currentId = () => bundleIdOf(getCurrent?.() ?? after);
  history.push({
    label: meta?.description ?? '编辑作品',
    mergeKey: meta?.coalesceKey,
    mergeWindowMs: meta?.coalesceWindowMs ?? MERGE_WINDOW_MS,
    operationId: meta?.operationId,
    undo: () => {
      if (currentId() === afterId) apply(before);
    },
    redo: () => {
      // The edit may have changed the id itself, and undoing it has brought the old one back.
      if ([afterId, beforeId].includes(currentId())) apply(after);
    },
  });
}

function bundleIdOf(snapshot: PloqSnapshot): string {
  return snapshot.main.meta.bundleId;
}
