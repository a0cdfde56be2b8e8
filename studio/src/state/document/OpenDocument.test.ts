/*
 * Drives an open document through edits, undo, redo, opening and loading, and compares its current
 * state with what the views show. Time is faked, so delayed draws, compiles and the joining of
 * undo steps happen only when a test moves the clock. Each test gets a new history and a document
 * bound to it, and the helpers work on whichever pair is set at the time. Most tests append
 * letters to the markdown, so a lost or misplaced edit shows up in the text.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { deleteChapterFromSnapshot } from '../edits/chapters.ts';
import { removeNodesFromSnapshot, updateNodeDataInSnapshot } from '../edits/nodes.ts';
import { connect, scene, story } from '../edits/testStory.ts';
import { EditHistoryManager } from '../history/EditHistoryManager.ts';
import type { DocumentEditMeta } from './commitDocumentEdit.ts';
import { AGENT_STAGE_COALESCE_MS, OpenDocument, type WorkChange } from './OpenDocument.ts';

let history = new EditHistoryManager();
let work = new OpenDocument(history);

beforeEach(() => {
  // The clock is replaced before the document is created, so its timers and the times read by the
  // tests share one clock.
  vi.useFakeTimers({ now: 1_000_000 });
  history = new EditHistoryManager();
  work = new OpenDocument(history);
});

const openFrom = (root: string) => work.open(createMinimalPloqSnapshot({ title: root, bundleId: 'work' }), root);

function write(line: string, meta?: DocumentEditMeta): void {
  work.work.edit((latest) => ({ ...latest, markdown: latest.markdown + line }), meta);
}

const shown = () => work.getView().snapshot?.markdown;

test('no edit is lost, whatever comes between', () => {
  // The fixed seed makes each run take the same steps, so the step number in a failure can be
  // reached again.
  const random = seededRandom(7);
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!;
  openFrom('/works/rain');
  // What the work must hold, as a plain list of its states.
  let undoable: string[] = [''];
  // The state undone last stands at the end, which is the one a redo must bring back first.
  let undone: string[] = [];
  const edit = () => {
    const letter = pick(['a', 'b', 'c', 'd']);
    undoable.push(undoable.at(-1) + letter);
    undone = [];
    write(letter);
  };
  const events: Record<string, () => void> = {
    edit,
    // The second edit follows with no time in between, so it must build on the first even if that
    // one has not been drawn.
    twoEdits: () => (edit(), edit()),
    // The waits fall on both sides of the draw and compile delays: 60 ms is shorter than a draw
    // window, 350 ms outlasts the compile delay, and 1000 ms outlasts them all.
    wait: () => void vi.advanceTimersByTime(pick([0, 1, 60, 100, 350, 1000])),
    undo: () => {
      // Without a step to undo, the expected states stay as they are.
      if (!history.undo()) return;
      undone.push(undoable.pop()!);
    },
    redo: () => {
      if (!history.redo()) return;
      undoable.push(undone.pop()!);
    },
    rename: () => {
      const rename = (text: string) => text.replaceAll('a', 'e');
      // A lasting change reaches the past and the undone states too. After "ab" becomes "eb", an
      // undo must give "e" and not "a".
      [undoable, undone] = [undoable.map(rename), undone.map(rename)];
      work.work.edit((latest) => ({ ...latest, markdown: rename(latest.markdown) }), { undo: 'lasting' });
    },
    startAgent: () => work.setAgentActive(true),
    stopAgent: () => work.setAgentActive(false),
  };
  for (let step = 0; step < 5000; step++) {
    const name = pick(Object.keys(events));
    events[name]!();
    // Restarts the model from the current text and clears the history in the same step, so both
    // agree that nothing can be undone or redone.
    if (undoable.length > 90) [undoable, undone] = [[undoable.at(-1)!], (history.clear(), [])];
    // The document is checked after every step, but the views only after the timers have run,
    // since they may lag behind.
    expect(work.current?.markdown, `after ${name}, step ${step}`).toBe(undoable.at(-1));
  }
  vi.runAllTimers();
  expect(shown()).toBe(undoable.at(-1));
});

test('the first edit shows at once, a burst once in each window, and agent tasks in longer ones', () => {
  openFrom('/works/rain');
  // Lets the draw and the compile that follow the opening finish, so they don't appear among the
  // recorded draws.
  vi.advanceTimersByTime(1000);
  const draws: unknown[] = [];
  const start = Date.now();
  work.subscribe(() => {
    const entry = `${Date.now() - start} ${shown()}`;
    // Listeners are also told of compile results, so a notice with the same time and text is not
    // counted as another draw.
    if (draws.at(-1) !== entry) draws.push(entry);
  });
  write('a');
  for (const letter of 'bc') {
    vi.advanceTimersByTime(30);
    write(letter);
  }
  // The waits of 30, 30 and 40 ms end the first window at 100, where b and c appear in one draw.
  vi.advanceTimersByTime(40);
  expect(draws).toEqual(['0 a', '100 abc']);

  work.setAgentActive(true);
  // The edit comes 399 ms after the last draw, still inside the longer window, so it stays hidden
  // until the end of the task flushes it.
  vi.advanceTimersByTime(AGENT_STAGE_COALESCE_MS - 1);
  write('d');
  expect(shown()).toBe('abc');
  work.setAgentActive(false);
  expect(shown()).toBe('abcd');
});

test('a work is compiled after the last edit of a burst, and never after it was closed', () => {
  openFrom('/works/rain');
  vi.advanceTimersByTime(299);
  write('a');
  // The edit at 299 ms restarts the delay of 300 ms, so the compile is due at 599 ms and this
  // stops at 598.
  vi.advanceTimersByTime(299);
  expect(work.getView().vtsResult).toBeNull();
  vi.advanceTimersByTime(1);
  expect(work.getView().vtsResult?.manifest.title).toBe('/works/rain');

  // The edit itself succeeds, but the compile fails on the null and leaves an error text in place
  // of a result.
  work.work.edit((latest) => ({ ...latest, variables: null as never }));
  vi.advanceTimersByTime(300);
  expect(work.getView()).toMatchObject({ vtsResult: null, transpileError: expect.stringMatching(/./) as string });
  write('b');
  // Closing must stop the compile that the last edit has scheduled, or its result would turn up in
  // the empty view.
  work.close();
  vi.runAllTimers();
  expect(work.getView()).toMatchObject({ snapshot: null, vtsResult: null });
});

test('edits stay tied to their folder, and another folder’s work replaces them at once', () => {
  openFrom('/works/rain');
  write('rain');
  const rain = work.current!;
  // Keeps the handle of the first work, as a task that ends late would.
  const rainWork = work.work;
  openFrom('C:\\Works\\Harbour\\');
  expect(work.getView().snapshot).toBe(work.current);
  expect(history.getState().canUndo).toBe(false);
  write('harbour');
  history.undo();
  const { current: harbour } = work;
  // The old handle has no current state any more, so its edit returns false without calling the
  // change.
  expect([rainWork.edit(() => rain), rainWork.current]).toEqual([false, null]);
  expect(work.current).toBe(harbour);
});

test('what was undone can be redone after others have edited the work, and nobody’s edit is lost on the way', () => {
  const names = () => work.current!.chapters.map(({ label, title }) => label + title).join(' ');
  const add = (label: string, meta?: DocumentEditMeta) =>
    work.work.edit((latest) => {
      const chapter = { ...latest.chapters[0]!, unitId: label, label, title: '' };
      return { ...latest, chapters: [...latest.chapters, chapter] };
    }, meta);
  const name = (title: string, meta?: DocumentEditMeta) =>
    work.work.edit(
      ({ chapters: [first, ...others], ...rest }) => ({ ...rest, chapters: [{ ...first!, title }, ...others] }),
      meta,
    );
  openFrom('/works/rain');
  // This setup is kept out of the history, so the undo steps begin with the added chapters.
  work.work.edit((latest) => ({ ...latest, chapters: [{ ...latest.chapters[0]!, label: '1', title: '' }] }), {
    skipHistory: true,
  });
  for (const label of ['a', 'b']) add(label);
  for (let count = 0; count < 2; count++) history.undo();
  // Edits marked as those of others leave the undone steps ready for redo, whereas the plain edit
  // at the end of this test discards them.
  add('x', { undo: 'others' });
  name('!', { undo: 'others' });
  expect(names()).toBe('1! x');
  // A redo applies the step to the latest work: a and b come back behind x, and the new title
  // stays.
  expect([history.redo() && names(), history.redo() && names()]).toEqual(['1! x a', '1! x a b']);
  expect([history.undo() && names(), history.redo() && names()]).toEqual(['1! x a', '1! x a b']);
  // Two of one place and label would share a file.
  expect(work.current!.chapters.map(({ index }) => index)).toEqual([0, 1, 2, 3]);
  // The edits by others are steps as well, so four undos take back a, b, the title and x.
  for (let count = 0; count < 4; count++) history.undo();
  expect(names()).toBe('1');
  add('c');
  expect(history.redo()).toBeUndefined();
});

test('a redo connects nothing that others have deleted, and leaves the work a chapter and each chapter one beginning', () => {
  // Makes an edit, undoes it, lets others edit the work and then redoes it. Each call opens a
  // fresh story, so the cases don't affect each other.
  const redoAfter = (own: WorkChange, others: WorkChange) => {
    work.open(story({ scenes: [scene('a', [10]), scene('b'), scene('d')] }, { scenes: [scene('c')] }), '/works/rain');
    work.work.edit(own);
    history.undo();
    work.work.edit(others, { undo: 'others' });
    history.redo();
    return work.current!.chapters;
  };
  const connectAll = ({ chapters: [first, second], ...rest }: PloqSnapshot) => ({
    ...rest,
    chapters: [{ ...first!, connections: connect(['a at-10 b']) }, second!],
  });
  const deleteB = (latest: PloqSnapshot) => removeNodesFromSnapshot(latest, latest.chapters[0]!.unitId, new Set(['b']));
  // The redone connection would lead to the deleted scene b, so it is left out.
  expect(redoAfter(connectAll, deleteB)[0]!.connections).toEqual([]);
  const deleteAt = (index: number) => (latest: PloqSnapshot) => deleteChapterFromSnapshot(latest, index);
  // Each side deletes one of the two chapters, so redoing both in full would leave none.
  expect(redoAfter(deleteAt(0), deleteAt(1))).toHaveLength(1);
  const beginAt = (id: string) => (latest: PloqSnapshot) =>
    updateNodeDataInSnapshot(latest, id, { isEntry: true }).nextSnapshot;
  const { scenes } = redoAfter(beginAt('d'), beginAt('b'))[0]!;
  // The redo makes d the beginning after others chose b, and only one of them may keep the mark.
  expect(scenes.filter(({ isEntry }) => isEntry)).toHaveLength(1);
});

test('undo steps join by key; unrecorded writes leave the steps and a pending suppression alone', () => {
  openFrom('/works/rain');
  const typing = { description: '修改正文', coalesceKey: 'markdown' };
  write('a', typing);
  vi.advanceTimersByTime(1200);
  write('b', typing);
  // A gap of 1200 ms still joins two edits with one key, while 1201 ms starts a new step. So a and
  // b form one step, and c begins the next.
  vi.advanceTimersByTime(1201);
  write('c', typing);
  history.suppressNextPush();
  // Neither this unrecorded write nor the edit without a change uses up the suppression, which is
  // left for e.
  write('d', { skipHistory: true });
  work.work.edit((latest) => latest);
  write('e');
  expect(history.getState()).toMatchObject({ undoLabel: '修改正文' });
  history.undo();
  // One undo goes back to the state before c and takes d and e along, as neither of them has a
  // step of its own.
  expect(work.current?.markdown).toBe('ab');
  history.undo();
  expect([work.current?.markdown, history.getState().canUndo]).toEqual(['', false]);
});

test('a new file may take the name that another one had before', () => {
  openFrom('/works/rain');
  write('a.png');
  const rename = (work: PloqSnapshot) => ({ ...work, markdown: work.markdown.replaceAll('a.png', 'b.png') });
  work.work.edit(rename, { undo: 'lasting' });
  // The rename applies to earlier states that are restored, not to later edits, so the new a.png
  // keeps its name.
  write(' a.png');
  expect(work.current?.markdown).toBe('b.png a.png');
});

test('a changed work id can be undone and redone', () => {
  openFrom('/works/rain');
  const { main, ...rest } = work.current!;
  work.work.edit(() => ({ ...rest, main: { ...main, meta: { ...main.meta, bundleId: 'storm' } } }));
  // The three steps run in order, and the id is read after each one.
  const ids = [() => history.undo(), () => history.redo(), () => history.undo()].map((step) => {
    step();
    return work.current?.main.meta.bundleId;
  });
  expect(ids).toEqual(['work', 'storm', 'work']);

  // The copy of a work gets an id that stays, and what was edited before can still be undone.
  write('a');
  work.work.edit((latest) => ({ ...latest, main: { ...main, meta: { ...main.meta, bundleId: 'own' } } }), {
    undo: 'lasting',
  });
  // The undo restores the older text, and the lasting change is then applied to it again, which
  // keeps the new id.
  history.undo();
  expect([work.current?.markdown, work.current?.main.meta.bundleId]).toEqual(['', 'own']);
});

test('a loaded work has what older ones lack and nothing of the last one', () => {
  openFrom('/works/rain');
  write('a');
  // Leaves a draw and a compile pending when the load comes; running all timers afterwards shows
  // that neither brings the old work back.
  write('b');
  const old = createMinimalPloqSnapshot();
  const { gameCoverAssetId: _, ...meta } = old.main.meta;
  // The casts allow a work without resources, themes or a cover id, which the types don't permit.
  const stored = { ...old, resources: undefined, main: { ...old.main, meta, themes: [] } } as unknown as PloqSnapshot;
  work.load(stored);
  vi.runAllTimers();
  expect(work.getView().snapshot).toBe(work.current);
  expect(work.current?.main.meta.gameCoverAssetId).toBe('');
  expect(work.current?.main.themes.length).toBeGreaterThan(0);
  expect(work.current?.resources?.images.assets).toEqual([]);
  expect(work.getView().vtsResult).not.toBeNull();
  expect(history.getState().canUndo).toBe(false);
});

function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    // The product stays below 2^53, so the arithmetic is exact. A seed of 7 gives 337897 first; a
    // seed of 0 would stay 0 forever.
    state = (state * 48271) % 2147483647;
    return state / 2147483647;
  };
}
