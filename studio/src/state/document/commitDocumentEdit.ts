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
  /** How long after the last edit with this key another one still joins its step. The default is a moment. */
  coalesceWindowMs?: number | undefined;
  /** Ties the undo step to an operation that may make it void later. */
  operationId?: string | undefined;
  /** Adds no undo step, for code that records its own. */
  skipHistory?: boolean | undefined;
  /**
   * What undo does with the edit. As a rule the edit becomes a step of the author's.
   * `others`: a step of the assistant's or an outside client's, which leaves the author what can be redone.
   * `lasting`: no step, because the edit can't be taken back. Each earlier state that undo brings back gets the edit too; of
   * edits with the same `coalesceKey`, only the last one.
   */
  undo?: 'others' | 'lasting' | undefined;
  /**
   * What the save does with the edit. As a rule the work is saved, in the place of versions from outside too.
   * `yields`: the edit only follows files, so its save replaces no version from outside.
   * `waits`: the next save takes the edit along. Each opening makes it again, so a work that nobody edits stays unwritten.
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
  /** Gives an earlier state the lasting changes that were made since. */
  upToDate: (state: PloqSnapshot) => PloqSnapshot;
}

const MERGE_WINDOW_MS = 1200;

/** Every edit of the open work passes here: it is recorded for undo and then applied. */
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

/** Others may have deleted what the step connects or leaves as the only chapter, or given a chapter another beginning. */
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
