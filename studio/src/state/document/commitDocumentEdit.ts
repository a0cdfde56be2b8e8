import type { PloqChapter, PloqSnapshot } from '#schema';
import { reconcileCommercialSnapshot } from '../commercial/rules.ts';
import { numberChapters } from '../edits/chapters.ts';
import { withoutLooseEnds } from '../edits/connections.ts';
import { mapChanged, replay, withFields } from '../edits/records.ts';
import { enforceSingleEntry, ensureFallbackEntry } from '../edits/sceneRoles.ts';
import { editHistory } from '../history/editHistory.ts';
import type { EditHistoryManager } from '../history/EditHistoryManager.ts';

export interface DocumentEditMeta {
  /** Names the undo step. */
  description?: string | undefined;
  /** Consecutive edits with the same key become one undo step. */
  coalesceKey?: string | undefined;
  /** The longest pause between edits that `coalesceKey` joins. The default is 1.2 s. */
  coalesceWindowMs?: number | undefined;
  /** An id by which the undo step can be found and removed. */
  operationId?: string | undefined;
  /** Adds no undo step. The caller may record its own. */
  skipHistory?: boolean | undefined;
  /**
   * How undo treats the edit. By default the edit becomes a step of the author's.
   * `others`: a step of the agent or an outside client, which doesn't clear the redo stack.
   * `lasting`: no step, since the edit can't be taken back. Each earlier state that undo restores gets the edit too; of
   * edits with the same `coalesceKey`, only the last one.
   */
  undo?: 'others' | 'lasting' | undefined;
  /**
   * How the save treats the edit. By default a save replaces story files that others have changed.
   * `yields`: replaces none of these, as the edit only adapts the work to changed files.
   * `waits`: saved only with the next other edit, so that opening a work doesn't write its files.
   */
  save?: 'yields' | 'waits' | undefined;
}

export interface DocumentEdit {
  before: PloqSnapshot | null;
  after: PloqSnapshot | null;
  meta?: DocumentEditMeta | undefined;
  /** Makes a snapshot the current document. */
  apply: (snapshot: PloqSnapshot | null) => void;
  /** Null once the work is closed. */
  getCurrent: () => PloqSnapshot | null;
  /** Applies later lasting changes to an earlier state. */
  upToDate: (state: PloqSnapshot) => PloqSnapshot;
}

const MERGE_WINDOW_MS = 1200;

/** Records an edit for undo, and applies it. Every edit of the open work passes here. */
export function commitDocumentEdit(edit: DocumentEdit, history: EditHistoryManager = editHistory): void {
  const { before, after, meta, apply } = edit;
  const isRecordable = before && after && before !== after && !meta?.skipHistory && meta?.undo !== 'lasting';
  if (isRecordable && !history.shouldSuppressPush()) recordStep({ ...edit, before, after }, history);
  apply(after);
}

function recordStep(
  { before, after, meta, apply, getCurrent, upToDate }: DocumentEdit & { before: PloqSnapshot; after: PloqSnapshot },
  history: EditHistoryManager,
): void {
  let end = after;
  history.push({
    label: meta?.description ?? '编辑作品',
    mergeKey: meta?.coalesceKey,
    mergeWindowMs: meta?.coalesceWindowMs ?? MERGE_WINDOW_MS,
    operationId: meta?.operationId,
    isOthers: meta?.undo === 'others',
    undo: (start = before) => {
      if (getCurrent()) apply(start as PloqSnapshot);
      return start;
    },
    redo: (start) => {
      const latest = getCurrent();
      if (!latest) return start;
      if (latest !== start) end = replayStep(upToDate(start as PloqSnapshot), upToDate(end), latest);
      apply(end);
      return latest;
    },
  });
}

/** Redoes a step on a work that others have edited meanwhile, and repairs connections, entries and unlock rules. */
function replayStep(before: PloqSnapshot, after: PloqSnapshot, latest: PloqSnapshot): PloqSnapshot {
  const next = withoutLooseEnds(numberChapters(replay(before, after, latest)));
  if (next.chapters.length === 0) return latest;
  const begin = (chapter: PloqChapter) => {
    const scenes = ensureFallbackEntry(chapter.scenes);
    const entry = scenes.find(({ isEntry }) => isEntry);
    return withFields(chapter, { scenes: entry ? enforceSingleEntry(scenes, entry.id) : scenes });
  };
  return reconcileCommercialSnapshot(withFields(next, { chapters: mapChanged(next.chapters, begin) }));
}
