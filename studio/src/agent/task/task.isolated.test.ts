/*
 * Runs whole agent tasks through the session actions, against a development backend reached over
 * HTTP and a disk kept in a Map. A test scripts the model's replies, sends a text, and then
 * compares the scenes, the conversation, the files and the requests that the backend received.
 * Replies are used up in the order of the requests, across conversations too, so tests with
 * several tasks hold a reply back to fix the order. The Map is never emptied; a new project folder
 * for each test keeps their files apart.
 */
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createMinimalPloqSnapshot } from '#schema';
import { Account } from '#studio/auth/session/account.ts';
import { agentBridgeDispatcher } from '#studio/core-api/agent-bridge/dispatcher.ts';
import { loadStudioApis } from '#studio/core-api/loadStudioApis.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { logMove } from '#studio/state/files/moveLog.ts';
import { reorderChaptersInSnapshot } from '#studio/state/edits/chapters.ts';
import { editHistory } from '#studio/state/history/editHistory.ts';
import { finishLastWrites, mayLeave } from '#studio/state/saving/lastWrites.ts';
import { projectSaveController } from '#studio/state/saving/saveController.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { agreementsInMemory } from '#studio/state/operations/testFolder.ts';
import { setView } from '#studio/state/view/viewState.ts';
import { agentSessionRuntime } from '../conversations/runState.ts';
import { agentSessionStore } from '../conversations/store.ts';
import { forgetTranscripts } from '../conversations/transcripts.ts';
import type { AgentChatMessage } from '../loop/messages.ts';
import { createBridgeHost } from '../panel/bridgeHost.ts';
import { isWorkAsAgentLeftIt } from '../revert/handEdits.ts';
import type { AgentSessionOptions } from './controls.ts';
import { createSessionActions } from './sessionActions.ts';

// Hoisted above the imports, so modules that read localStorage while they load already find it.
// Writes are dropped, and keys other than the transcript key read as absent.
vi.hoisted(() => {
  const getItem = (key: string) => (key.endsWith('transcript_key') ? 'of this user' : null);
  vi.stubGlobal('localStorage', { getItem, setItem() {} });
});
/**
 * The factory of vi.mock is moved above the imports, so the function it returns must be created in
 * a hoisted block as well.
 */
const { notify } = vi.hoisted(() => ({ notify: vi.fn() }));
vi.mock('#studio/components/notice.tsx', () => ({ notify }));

// The stand-in backend is a Node program, whose types the pages' project can't see.
interface Backend {
  url: string;
  calls: { path: string; json: { messages: AgentChatMessage[]; tools: unknown[]; totalTokens: unknown } }[];
  scriptAgent: (replies: object[]) => void;
  close: () => Promise<void>;
}
/**
 * Kept in a variable because the type checker follows a dynamic import only when its path is
 * written as a literal; the Backend interface gives the result its type instead.
 */
const server = '../../../../tools/dev-backend/server.ts';
const { startDevBackend, DEV_TOKEN } = await import(server);
const backend: Backend = await startDevBackend();
afterAll(() => backend.close());

const disk = new Map<string, string>();
/**
 * Taken before the stub below replaces it, otherwise the stub would call itself.
 */
const { fetch: realFetch } = globalThis;
vi.stubGlobal('fetch', (path: string, init: RequestInit = {}) => {
  // Replaces the headers of the caller, as it is spread last. The app asks for bare paths, which
  // get the address of the backend in front.
  const headers = { 'content-type': 'application/json', authorization: `Bearer ${DEV_TOKEN}` };
  return realFetch(backend.url + path, { ...init, headers });
});
vi.stubGlobal('vantoroDesktop', {
  apiRequest: true,
  project: {
    // A missing file reads as null, not as an error.
    readTextFileIfExists: async (path: string) => disk.get(path) ?? null,
    // Gives a flat list: a file in a subfolder appears as a child with the rest of its path as its
    // name. A folder without files is an empty directory, not an absent one.
    readDirTreeIfExists: async (path: string) => {
      const names = [...disk.keys()]
        .filter((file) => file.startsWith(`${path}/`))
        .map((file) => file.slice(path.length + 1));
      return { isDir: true, children: names.map((name) => ({ name, isDir: false })) };
    },
    pathExists: async (path: string) => disk.has(path),
    // By default there is no Git. Tests about extension sources replace this with an answer that
    // carries a commit.
    createCodeCheckpoint: async () => ({ commit: null, error: 'git_not_found' }),
    restoreCodeCheckpoint: async () => ({ ok: true }),
    readSourceVersions: async () => ({}),
    // Null means that nothing outside has changed the story; one test below answers 'pulled'
    // instead.
    markOutsideChanges: async () => null,
    ...agreementsInMemory(),
    readLocalState: async () => ({}),
    writeTextFile: async (path: string, text: string) => void disk.set(path, text),
    deletePath: async (path: string) => void disk.delete(path),
    // Files the content under the bare new name, without its folder. The test of the damaged file
    // looks for it there.
    renamePath: async (path: string, name: string) => void disk.set(name, disk.get(path)!),
  },
});

let options: AgentSessionOptions;
let works = 0;
/**
 * Options are read through the getter at each action, so a test can assign new ones between two
 * messages.
 */
const agent = createSessionActions(() => options);
const root = () => `/works/${works}`;
const messages = () => agentSessionStore.getActiveSession().messages;
/**
 * Undefined until the first answer exists, in spite of its type; a test that polls early has to
 * use an optional chain.
 */
const answer = () => messages().findLast(({ role }) => role === 'assistant')!;
const state = () => agentSessionRuntime.get(agentSessionStore.getActiveSessionId());
/**
 * Always reads the first chapter, whatever the view shows. The scene that a minimal work begins
 * with is cut off, so an untouched work gives an empty list.
 */
const scenes = () => openDocument.current!.chapters[0]!.scenes.map(({ label }) => label).slice(1);
/**
 * Selects by the end of the path: 'chat' for requests to the model, 'settle' for settlements.
 */
const requests = (kind: string) => backend.calls.filter(({ path }) => path.endsWith(kind)).map(({ json }) => json);
const call = (name: string, args?: unknown) => ({ name, arguments: args });
const add = (label: string) => call('graph_createScene', { label });
const remove = call('graph_deleteNodes', { nodeIds: ['$scene.id'] });
/**
 * An edit made by the author outside any task. It changes the markdown, so it can be told apart
 * from the scenes that tasks add.
 */
const retitle = () => openDocument.work.edit((work) => ({ ...work, markdown: 'by hand' }));

/**
 * The replies are in place before the send. The promise is that of send, so it also resolves when
 * the task stops to wait for approval.
 */
function ask(text: string, ...replies: object[]) {
  backend.scriptAgent(replies);
  return agent.send(text);
}

/** A moment for which an answer of the model can wait. */
function moment() {
  // The Promise constructor runs its callback at once, so come is already the resolver when it is
  // returned. Calling it twice does no harm.
  let come = () => {};
  const after = new Promise<void>((resolve) => (come = resolve));
  return { after, come };
}

/**
 * Closes and opens the same work again, as a restart would. Pending writes are finished first,
 * whileClosed runs while no work is open, and the poll is needed because the conversation is read
 * after open has returned. It needs a conversation that has messages.
 */
async function reopen(whileClosed?: () => unknown) {
  const work = openDocument.current;
  await finishLastWrites();
  openDocument.close();
  await whileClosed?.();
  openDocument.open(work, root());
  await expect.poll(() => messages().length).toBeGreaterThan(0);
}

await loadStudioApis();
// A new number gives a new folder, such as /works/1 and then /works/2. The list of calls is
// emptied in place, since requests reads the same array.
beforeEach(() => {
  works++;
  options = {};
  backend.calls.length = 0;
  openDocument.open(createMinimalPloqSnapshot(), root());
});
afterEach(() => openDocument.close());

test('a task is one undo step, is settled once for each call, and can be reverted after reopening', async () => {
  const image = 'url(data:image/png;base64,AAAA)';
  // Prepares two things the later revert must handle: a cover path in a folder that is about to be
  // renamed, and an inline image that must come back unharmed.
  openDocument.work.edit(({ main, ...work }) => {
    const meta = { ...main.meta, gameCoverAssetId: 'images/cover.png' };
    return { ...work, main: { ...main, meta }, markdown: image };
  });
  // Not awaited yet, so that the move below is logged while the task runs.
  const asked = ask('加两场', { calls: [call('graph_getChapter'), add('甲'), add('乙')] }, { text: '都加好了。' });
  // While the model thinks, the author puts the cover elsewhere.
  await logMove(root(), { at: Date.now(), changes: [{ oldRelPath: 'images', newRelPath: 'art' }] });
  await asked;
  expect(answer()).toMatchObject({ text: '都加好了。', status: 'success', costCredits: 0.22, hasModifications: true });
  // The first call only reads, so it has no checkpoint; the two that add scenes do.
  expect(answer().toolCalls!.map(({ hasCheckpoint }) => hasCheckpoint)).toEqual([undefined, true, true]);
  // Two replies of the model and three tool calls end in a single settlement with their sums; a
  // second settle request would make the lengths differ.
  expect(requests('settle')).toMatchObject([{ totalTokens: { prompt: 2000, completion: 200 }, toolCallCount: 3 }]);
  expect(isWorkAsAgentLeftIt(answer().taskId)).toBe(true);
  expect(editHistory.undo()?.label).toBe('智能体任务: 加两场');
  expect(scenes()).toEqual([]);
  // Puts both scenes back, so that the reverts after reopening have something to remove.
  editHistory.redo();

  await reopen();
  // Message 0 is the question and 1 the answer; call 2 is the one that added 乙, so 甲 stays.
  expect(await agent.revertStep(1, answer().toolCalls![2]!.toolCallId)).toBe(true);
  expect(scenes()).toEqual(['甲']);
  // The author has made the work one of its own.
  openDocument.work.edit(({ main, ...work }) => ({
    ...work,
    main: { ...main, meta: { ...main.meta, bundleId: 'second-part' } },
  }));
  const flush = vi.spyOn(projectSaveController, 'flush');
  expect(await agent.revertModification(1)).toBe(true);
  expect(flush).toHaveBeenCalledWith(root());
  // The elements are evaluated from left to right: the scenes and the text are read first, then a
  // second revert of the same task is refused.
  expect([scenes(), openDocument.current!.markdown, await agent.revertModification(1)]).toEqual([[], image, false]);
  // The cover follows the logged move from images to art, and the bundleId set by the author after
  // the task isn't rolled back.
  expect(openDocument.current!.main.meta).toMatchObject({ gameCoverAssetId: 'art/cover.png', bundleId: 'second-part' });
  await ask('还在吗', { text: '不在了' });
  // The next request must tell the model about both the reverted task and the step reverted before
  // it.
  expect(JSON.stringify(requests('chat').at(-1)!.messages)).toMatch(/已被用户撤销.*用户撤销了部分/);
});

test('undo goes back step by step through what the author and a task changed in turn', async () => {
  const { after, come } = moment();
  const task = ask('加', { calls: [add('甲')] }, { calls: [add('乙')], after }, {});
  // The author's edit has to fall between the two scenes: 甲 is awaited here, and the reply that
  // adds 乙 is held until come.
  await expect.poll(scenes).toEqual(['甲']);
  retitle();
  come();
  await task;
  // The edit by hand splits the task into two undo steps. The first undo removes 乙, the second the
  // author's text, the third 甲.
  const states = [1, 2, 3].map(() => {
    editHistory.undo();
    return [scenes(), openDocument.current!.markdown];
  });
  expect(states).toEqual([
    [['甲'], 'by hand'],
    [['甲'], ''],
    [[], ''],
  ]);
});

test('what undo cannot take back, such as the new id of an extension, outlasts the undo of its task', async () => {
  const tool = (await loadStudioApis()).get('graph.getChapter')!;
  // Lets a tool that normally reads make an edit marked 'lasting', for one call only. The undo
  // below then removes 甲, which the same task added, but not this edit.
  vi.spyOn(tool, 'execute').mockImplementationOnce(async (_, context) =>
    context.edit((work) => ({ ...work, markdown: 'new id' }), { description: '', undo: 'lasting' }),
  );
  await ask('加', { calls: [add('甲'), call('graph_getChapter')] }, {});
  editHistory.undo();
  expect([scenes(), openDocument.current!.markdown]).toEqual([[], 'new id']);
});

test('what the author undid before a task can be redone after it', async () => {
  // Leaves one edit waiting to be redone. The task's own change must not empty that list, though a
  // new edit commonly does so in an undo history.
  retitle();
  editHistory.undo();
  await ask('加', { calls: [add('甲')] }, {});
  editHistory.redo();
  expect([scenes(), openDocument.current!.markdown]).toEqual([['甲'], 'by hand']);
});

test('a task goes on in its chapter while the author looks at another', async () => {
  // The second chapter copies the first but has its own unitId, by which a task recognises its
  // chapter.
  openDocument.work.edit(({ chapters, ...work }) => ({
    ...work,
    chapters: [...chapters, { ...chapters[0]!, unitId: 'second', scenes: [] }],
  }));
  // A third round selects a node before it adds 丙, so a selection made by the task itself is
  // covered too.
  const look = call('view_selectNode', { nodeId: '$scene.id' });
  const { after, come } = moment();
  const task = ask('加', { calls: [add('甲')] }, { calls: [add('乙')], after }, { calls: [look, add('丙')] }, {});
  await expect.poll(scenes).toEqual(['甲']);
  // The view moves while the second reply is held back. Had the task followed the view, 乙 would be
  // missing from the first chapter, the one scenes reads.
  setView({ selectedChapterIndex: 1 });
  come();
  await task;
  expect(scenes()).toEqual(['甲', '乙', '丙']);
});

test('a revert takes back what other conversations have written since, and nothing that they wrote before', async () => {
  const first = agentSessionStore.getActiveSessionId();
  const { after, come } = moment();
  // The first conversation takes the first two replies, and the second of them waits. 乙 and the
  // empty reply then go to the second conversation, the deletion and the next empty reply to the
  // first again, and the last two to the third. Changing the order of the sends below changes who
  // gets what.
  backend.scriptAgent([
    { calls: [add('甲')] },
    { calls: [add('丙')], after },
    { calls: [add('乙')] },
    {},
    { calls: [remove] },
    {},
    { calls: [add('丁')] },
    {},
  ]);
  const long = agent.send('加甲和丙');
  // The second request shows that 甲 is done and that the reply with 丙 is the one being held.
  await expect.poll(() => requests('chat').length).toBe(2);
  const second = agent.createSession();
  await agent.send('加乙');
  expect(isWorkAsAgentLeftIt(answer().taskId)).toBe(true);
  come();
  await long;
  // answer() is that of the second conversation here. It was the last to write until 丙 arrived
  // from the first, so the work no longer stands as its task left it.
  expect([scenes(), isWorkAsAgentLeftIt(answer().taskId)]).toEqual([['甲', '乙', '丙'], false]);
  // The first task still counts as running, because its deletion waits for approval; the message
  // names it by its question.
  expect(await agent.revertModification(1)).toBe(false);
  expect(notify).toHaveBeenCalledWith('error', expect.stringContaining('「加甲和丙」的任务还在运行'));

  agent.switchSession(first);
  // The refusal lets the first task end, using the empty reply meant for it, so that it no longer
  // blocks a revert.
  await agent.resolvePending('reject');
  agent.createSession();
  await agent.send('加丁');
  agent.switchSession(second);
  // Reverting 乙 also removes 丙 and 丁, which were written after it. 甲 was there before and stays.
  expect([await agent.revertModification(1), scenes()]).toEqual([true, ['甲']]);
  const stateOf = ({ id }: { id: string }) => {
    const { isReverted, toolCalls } = agentSessionStore.getSessionMessages(id)[1]!;
    return [isReverted, toolCalls!.map(({ reverted }) => reverted)];
  };
  // The newest conversation comes first. The third and second are reverted as a whole; in the
  // first only the call that added 丙 is marked, because 甲 still holds.
  expect(agentSessionStore.getSessions().map(stateOf)).toEqual([
    [true, [undefined]],
    [true, [undefined]],
    [undefined, [undefined, true, undefined]],
  ]);
  agent.switchSession(first);
  await ask('还在吗', {});
  // The first conversation didn't ask for the revert, yet its model has to learn which of its
  // steps is gone.
  expect(JSON.stringify(requests('chat').at(-1)!.messages)).toMatch(/甲.*已被用户撤销.*用户撤销了部分/);
});

test('while the story on the disk is newer, the assistant changes nothing before it has heard so', async () => {
  // Stays in force for both tasks, so the second one succeeds because the author has answered, not
  // because the disk has changed back.
  const mark = vi.spyOn(vantoroDesktop!.project, 'markOutsideChanges').mockResolvedValue('pulled');
  // A look from just before would still serve.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 500);
  await ask('加', { calls: [add('甲'), add('乙')] }, { text: '磁盘上有新版本' });
  // Both calls of the reply fail, including the second: the model can't have reacted to the news
  // before its next round.
  expect([scenes(), answer().toolCalls!.map(({ status }) => status)]).toEqual([[], ['error', 'error']]);
  // The author keeps the open version.
  await ask('就用现在的', { calls: [add('甲')] }, {});
  expect(scenes()).toEqual(['甲']);
  mark.mockRestore();
  clock.mockRestore();
});

test('a chapter that the author moves while the assistant thinks is not taken for another', async () => {
  const create = (title: string) => call('graph_createChapter', { title });
  const rename = (chapterIndex: number) => call('graph_updateChapter', { chapterIndex, title: '改' });
  const { after, come } = moment();
  // Two calls in one reply, both with the index that was right before the move.
  const calls = [rename(2), rename(2)];
  const list = { calls: [call('graph_listChapters')] };
  const task = ask('改', { calls: [create('二'), create('三')] }, { calls, after }, list, { calls: [rename(1)] }, {});
  // The reply with the renames is held until both new chapters exist and the author has swapped
  // them.
  await expect.poll(() => openDocument.current!.chapters.length).toBe(3);
  // Moves 三 from index 2 to 1, which leaves 二 at index 2. A rename carried out by the old index
  // would hit 二.
  openDocument.work.edit((work) => reorderChaptersInSnapshot(work, 2, 1), { description: '' });
  come();
  await task;
  // The first two calls created the chapters and are skipped. Both renames fail, then listing the
  // chapters gives the model current numbers and the rename of index 1 goes through.
  expect(
    answer()
      .toolCalls!.map(({ status }) => status)
      .slice(2),
  ).toEqual(['error', 'error', 'success', 'success']);
  expect(openDocument.current!.chapters.map(({ title }) => title).slice(1)).toEqual(['改', '二']);
});

test('with the sources of an extension goes what other conversations have written there since, and only that', async () => {
  const { project } = vantoroDesktop!;
  // With a commit in the answer, the writes into the sources can be restored. The spy is removed
  // at the end even if an expectation fails, so later tests are again without Git.
  const create = vi.spyOn(project, 'createCodeCheckpoint').mockResolvedValue({ initialized: true, commit: 'abcdef0' });
  onTestFinished(() => create.mockRestore());
  const restore = vi.spyOn(project, 'restoreCodeCheckpoint');
  const write = (name: string) =>
    call('fs_writeTextFile', { relativePath: `extensions-dev/${name}/a.ts`, content: name });
  const first = agentSessionStore.getActiveSessionId();
  await ask('写骰子', { calls: [write('dice')] }, {});
  const second = agent.createSession();
  await ask('改骰子', { calls: [write('dice')] }, {});
  const third = agent.createSession();
  // Writes to two folders and to the story, so the revert of the first task overlaps with only a
  // part of it.
  await ask('改骰子，加甲', { calls: [write('dice'), write('rain'), add('甲')] }, {});
  const { after, come } = moment();
  // Another task of the third conversation is kept running; it blocks the revert below although it
  // has written nothing itself.
  const running = ask('再想想', { after, text: '好' });
  await expect.poll(() => state().running).toBe(true);

  agent.switchSession(first);
  expect(await agent.revertModification(1)).toBe(false);
  come();
  await running;
  expect(await agent.revertModification(1)).toBe(true);
  // The refused attempt restored nothing: there is one call, and its third argument names dice
  // alone.
  expect(restore.mock.calls.map(([, , folders]) => folders)).toEqual([['dice']]);
  const [changed, built] = [second, third].map((id) => agentSessionStore.getSessionMessages(id)[1]!);
  // The second task wrote only to dice and is reverted entirely. The third loses dice but keeps
  // rain and its scene 甲, so it isn't marked as reverted.
  expect([changed!.isReverted, built!.isReverted, built!.codeFolders, scenes()]).toEqual([
    true,
    false,
    ['rain'],
    ['甲'],
  ]);
  agent.switchSession(third);
  await ask('还在吗', {});
  expect(JSON.stringify(requests('chat').at(-1)!.messages)).toMatch(/已被用户撤销.*用户撤销了部分/);
});

test('with a step go the tasks that came after it, and its own once no other step holds', async () => {
  await ask('加甲和丙', { calls: [add('甲')] }, { calls: [add('丙')] }, {});
  const [first, second] = answer().toolCalls!.map(({ toolCallId }) => toolCallId);
  await ask('加乙', { calls: [add('乙')] }, {});
  const marks = () => [1, 3].map((index) => agentSessionStore.getActiveSession().messages[index]!.isReverted);
  // 乙 belongs to a later task and goes along with 丙. The first task isn't marked yet, since its
  // step 甲 still holds.
  expect([await agent.revertStep(1, second!), scenes(), marks()]).toEqual([true, ['甲'], [undefined, true]]);
  // With 甲 the last valid step is gone, so now the first task counts as reverted as well.
  expect([await agent.revertStep(1, first!), scenes(), marks()]).toEqual([true, [], [true, true]]);
});

test('once its steps are taken back, a task gives only its sources back, and the story stays as the author went on', async () => {
  const { project } = vantoroDesktop!;
  const create = vi.spyOn(project, 'createCodeCheckpoint').mockResolvedValue({ initialized: true, commit: 'abcdef0' });
  onTestFinished(() => create.mockRestore());
  const write = call('fs_writeTextFile', { relativePath: 'extensions-dev/dice/a.ts', content: '' });
  await ask('写', { calls: [write, add('甲')] }, {});
  // Removes the task's only change to the story; what is left for a full revert is the write into
  // the sources.
  expect(await agent.revertStep(1, answer().toolCalls![1]!.toolCallId)).toBe(true);
  retitle();
  // A revert that put the whole earlier story back would lose 'by hand', which the author wrote
  // after the step was taken back.
  expect([await agent.revertModification(1), scenes(), openDocument.current!.markdown]).toEqual([true, [], 'by hand']);
});

test('what the author asks for while a task is being taken back is done after that, and stays', async () => {
  const { project } = vantoroDesktop!;
  vi.spyOn(project, 'createCodeCheckpoint').mockResolvedValueOnce({ initialized: true, commit: 'abcdef0' });
  const write = call('fs_writeTextFile', { relativePath: 'extensions-dev/dice/a.ts', content: '' });
  await ask('写', { calls: [write, add('甲')] }, {});
  // Two moments: begun tells the test that the restore has started, and after keeps it from
  // finishing.
  const [begun, { after, come }] = [moment(), moment()];
  vi.spyOn(project, 'restoreCodeCheckpoint').mockImplementationOnce(() => {
    begun.come();
    return after.then(() => ({ ok: true }));
  });
  const reverted = agent.revertModification(1);
  await begun.after;
  // Asked for in the middle of the revert; then reads the scenes as they are when leaving is
  // allowed.
  const leftWith = mayLeave().then(scenes);
  const asked = ask('换一个', { calls: [add('乙')] }, {});
  // Gives both requests time to go ahead wrongly before the restore may finish.
  setTimeout(come, 100);
  // Leaving was allowed after 甲 had gone and before 乙 came, hence the empty list. The new task
  // then ran on the reverted work, and 乙 stays.
  expect([await reverted, await leftWith, await asked, scenes()]).toEqual([true, [], true, ['乙']]);
  // Messages 0 and 1 are the first question and answer, so 3 is the answer that added 乙. It can
  // still be reverted by itself.
  expect([await agent.revertModification(3), scenes()]).toEqual([true, []]);
});

test('a revert without its checkpoint says so and marks nothing', async () => {
  await ask('加', { calls: [add('甲')] }, {});
  // Without this file there is no state to go back to. The answer must stay unmarked, or the
  // author would believe the scene had been taken back.
  disk.delete(`${root()}/.HV/agent-checkpoints/${answer().taskId}.json`);
  expect([await agent.revertModification(1), answer().isReverted]).toEqual([false, undefined]);
  expect(notify).toHaveBeenCalledWith('error', expect.stringContaining('检查点'));
});

test('a kill right after a write into the sources leaves the way back; without Git they are known to stay', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const write = call('fs_writeTextFile', { relativePath: 'extensions-dev/dice/a.ts', content: '' });
  await ask('写', { calls: [add('甲'), write] }, {});
  const file = `${root()}/.HV/agent-sessions/${agentSessionStore.getActiveSessionId()}.json`;
  // Read without finishing the last writes first: the folder has to be on the disk already, so
  // that it is known after a sudden end.
  expect(disk.get(file)).toContain('"codeFolders":["dice"]');
  // The revert still succeeds for the story; a null codeCheckpoint records that the sources could
  // not be saved beforehand.
  expect([await agent.revertModification(1), answer().codeCheckpoint]).toEqual([true, null]);
});

test('deleting waits for the author, who may refuse, edit meanwhile, steer and allow it, but not take the task back', async () => {
  // The second call stands behind one that needs approval. It must not run when the first is
  // refused.
  const deleting = { calls: [remove, add('never')] };
  await ask(
    '改',
    { calls: [add('甲')] },
    deleting,
    { calls: [remove] },
    { calls: [add('乙')] },
    { calls: [remove] },
    { text: '好' },
  );
  expect(state()).toMatchObject({ phase: 'awaiting-approval', pending: [{ toolName: 'graph_deleteNodes' }] });
  // While a task waits for approval it counts as running, so it can't be reverted.
  expect(await agent.revertModification(1)).toBe(false);
  retitle();
  // The task is still running, so this text joins its queue and starts no new task.
  await agent.send('小心一点');
  await agent.resolvePending('reject');
  // The refusal sends the task on: 甲 is still there, 'never' was not added, and the queued text
  // has been handed to the model.
  expect([scenes(), messages().at(-1)!.queueState]).toEqual([['甲'], 'injected']);
  // Approves the second deletion and remembers the tool. The script then adds 乙 and deletes again,
  // this time without a question, so the task reaches its end.
  await agent.resolvePending('approve', true);
  expect([scenes(), openDocument.current!.markdown, answer().status]).toEqual([[], 'by hand', 'success']);
  expect(answer().toolCalls![1]).toMatchObject({ status: 'error', error: '用户拒绝执行该操作' });
  // The edit by hand fell inside the task, so the work isn't purely what the agent left.
  expect(isWorkAsAgentLeftIt(answer().taskId)).toBe(false);
});

const times = <T>(length: number, make: (index: number) => T) => Array.from({ length }, (_, index) => make(index));
const reading = { calls: [call('graph_getChapter')] };
/**
 * A reading step that reports 190,000 prompt tokens, enough for the task to sum up its context
 * before the next round.
 */
const overflowing = { ...reading, usage: { promptTokens: 190_000, completionTokens: 1 } };

/**
 * The refusal of an endpoint whose window is smaller than the chosen one. The task has to
 * recognise it by the text.
 */
const tooLong = { status: 400, text: "This model's maximum context length is 128000 tokens." };

// Each row gives a title, the scripted replies, the status of the answer, and a pattern that must
// appear in the answer or in the error. The rows cover failures of the model, limits of length and
// rounds, compaction, and malformed calls. In 'twenty rounds' the node ids differ, so that the
// check for repeated calls doesn't end the task first.
test.each([
  ['a stream that is cut off', [{ text: '我先', cutOff: true, calls: [add('甲')] }], 'error', '模型调用失败'],
  ['a refusal', [{ status: 500 }], 'error', '模型服务出错'],
  ['no credits', [{ status: 402 }], 'error', '积分不足'],
  ['calls cut by the length limit', [{ calls: [add('甲')], finishReason: 'length' }], 'error', '输出被截断'],
  ['an answer cut by the length limit', [{ text: '我先', finishReason: 'length' }], 'error', '输出被截断'],
  ['a failed step and no word of it', [{ calls: [call('nothing'), ...reading.calls] }, {}], 'error', '未能完成'],
  ['a corrected step and no word', [{ calls: [call('nothing')] }, reading, {}], 'success', '已完成上述操作'],
  ['the same call for ever', times(4, () => reading), 'error', '陷入循环'],
  [
    'twenty rounds',
    times(20, (n) => ({ text: '看', calls: [call('graph_getNode', { nodeId: `${n}` })] })),
    'error',
    '未能完成',
  ],
  ['a summary that fails', [overflowing, ...times(3, () => ({ status: 500 }))], 'error', '压缩失败'],
  ['a smaller window than chosen', [reading, tooLong, { text: '摘要' }, { text: '好' }], 'success', '压缩上下文'],
  ['a window too small for that', [reading, tooLong, { text: '摘要' }, tooLong], 'error', 'maximum context length'],
  ['a full context', [overflowing, { text: '摘要' }, { text: '好' }], 'success', '压缩上下文'],
  [
    'broken arguments',
    [{ calls: [call('graph_formatLayout', '{"chapterIndex":1,}')] }, { text: '好' }],
    'success',
    '操作未执行',
  ],
  ['a name with a dot', [{ calls: [call('graph.getChapter')] }, {}], 'success', '已加载'],
  ['an unknown tool', [{ calls: [call('nothing')] }, { text: '好' }], 'success', '未知工具：nothing'],
  ['a call written as text', [{ text: '<tool_code>{"name":"graph_getChapter"}</tool_code>' }, {}], 'success', '已加载'],
  ['a manifest in a fence', [{ text: '```json\n{"name":"demo"}\n```' }], 'success', 'demo.*"status":"success"'],
])('after %s the task says what happened and the next message works', async (_, replies, status, told) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await ask('做', ...replies);
  // No row leaves a scene behind: the rows that try to add 甲 have their calls cut off, and those
  // must not be carried out.
  expect([answer().status, state().running, scenes()]).toEqual([status, false, []]);
  expect(JSON.stringify([answer(), state().error])).toMatch(new RegExp(told));
  // The banner below the answer doesn't say the same again.
  expect(answer().text).not.toContain(state().error ?? 'nothing else');
  // A new script replaces what the failed task has left, and a plain answer shows that nothing of
  // the failure lingers.
  await ask('再来', { text: '好的' });
  expect(answer()).toMatchObject({ text: '好的', status: 'success' });
});

test('a stop ends a task at any moment, and an image that is gone fails only its own task', async () => {
  // Not awaited, so the stop comes as soon as send has first given up control. The scene 'early'
  // must not appear.
  const early = ask('一', { calls: [add('early')] });
  agent.stop();
  await early;
  await ask('二', { calls: [add('甲')] }, { calls: [remove, add('never')] });
  await agent.send('等等');
  // Stops a task that waits for approval and has a text in its queue. The text stays in the
  // conversation as an ordinary message, no longer queued.
  agent.stop();
  expect(messages().at(-1)).toMatchObject({ text: '等等', queueState: undefined });
  const silent = ask('三', { pauseMs: 600_000 });
  // Waits until the request is out, so that the stop meets a model that has been asked and is
  // silent.
  await expect.poll(() => requests('chat').length).toBe(3);
  agent.stop();
  await silent;
  // Needs no scripted reply: the missing image ends the task with an error, and the next one runs
  // normally.
  await ask('看 @assets/gone.gif');
  await ask('四', { text: '好' });
  const statuses = () => messages().flatMap(({ status }) => status ?? []);
  await expect.poll(statuses).toEqual(['interrupted', 'interrupted', 'interrupted', 'error', 'success']);
  expect(scenes()).toEqual(['甲']);
});

test('closing the work stops its task, and who waits for it hears so; its conversation stays in its own folder', async () => {
  backend.scriptAgent([{ calls: [add('甲')], pauseMs: 300 }]);
  const running = createBridgeHost(agent).dispatchTask({ prompt: '慢慢来' });
  // Polls every 5 ms because the reply takes only 300 ms, and the work has to be closed within
  // that time.
  await expect.poll(() => requests('chat').length, { interval: 5 }).toBeGreaterThan(0);
  // The path is worked out before the other work opens, since the active conversation is a
  // different one afterwards.
  const file = `${root()}/.HV/agent-sessions/${agentSessionStore.getActiveSessionId()}.json`;
  openDocument.open(createMinimalPloqSnapshot(), '/works/next');
  expect(await running).toMatchObject({ status: 'interrupted', output: '（任务已被中止）' });
  await expect.poll(() => disk.get(file)).toContain('interrupted');
  // The next work has taken over neither the scene nor the conversation, and no file was written
  // into its folder.
  expect([scenes(), messages(), [...disk.keys()].filter((path) => path.startsWith('/works/next'))]).toEqual([
    [],
    [],
    [],
  ]);
});

test('the report of a long job reaches the conversation that asked, wherever the author is by then', async () => {
  const leave = agentBridgeDispatcher.registerHost(createBridgeHost(agent));
  const asking = agentSessionStore.getActiveSessionId();
  const textsOf = (id: string) => agentSessionStore.getSessionMessages(id).map(({ text }) => text);
  await ask('分层', { text: '已提交' });
  // The caller's id, not the conversation shown, decides where a report goes.
  const context = { projectRoot: root(), caller: { source: 'agent', id: asking } } as StudioExecutionContext;
  const report = (text: string) => agentBridgeDispatcher.report(text, 'AI 分层任务', context);

  // Signed out and without an own model, nobody could answer.
  await report('排队中');
  // The report is added to the conversation, but the number of requests stays at 1: no task was
  // started for it.
  expect([textsOf(asking), requests('chat').length]).toEqual([['分层', '已提交', '排队中'], 1]);
  // From here on a model can answer, so a report also starts a task.
  new Account().setUser({ userId: 'dev-user', username: '', nickname: '', credits: 0 });
  const shown = agent.createSession();
  backend.scriptAgent([{ text: '铺好了' }]);
  await report('第一张好了');
  // The author's new conversation stays in front and empty while the other one gets the report and
  // its answer.
  expect([agentSessionStore.getActiveSessionId(), messages()]).toEqual([shown, []]);
  expect(textsOf(asking)).toEqual(['分层', '已提交', '排队中', '第一张好了', '铺好了']);

  const work = openDocument.current;
  openDocument.open(createMinimalPloqSnapshot(), '/works/next');
  // Both arrive at the same time for a work that isn't open. They have to be kept side by side,
  // neither overwriting the other, and the model isn't asked.
  await Promise.all([report('第二张好了'), report('第三张好了')]);
  expect([messages(), requests('chat').length]).toEqual([[], 2]);
  openDocument.open(work, root());
  // The five earlier texts are skipped. After opening, the two reports come in their order, and
  // the file that kept them is then removed so they aren't delivered again.
  await expect.poll(() => textsOf(asking).slice(5)).toEqual(['第二张好了', '第三张好了']);
  await expect.poll(() => disk.has(`${root()}/.HV/agent-reports.json`)).toBe(false);
  agent.switchSession(asking);
  await ask('铺吧', { text: '好' });
  // Delivered without a task of their own, both reports reach the model with the author's next
  // message.
  expect(JSON.stringify(requests('chat').at(-1))).toMatch(/第二张好了.*第三张好了/);
  leave();
});

test('a report for a task that runs while the panel is closed reaches it', async () => {
  const { after, come } = moment();
  // The second reply is held until the report is in. The third would go unused if the report
  // didn't make the task ask once more.
  const task = ask('打包', { calls: [add('甲')] }, { text: '开始了', after }, { text: '知道了' });
  await expect.poll(scenes).toEqual(['甲']);
  const caller = { source: 'agent', id: agentSessionStore.getActiveSessionId() };
  await agentBridgeDispatcher.report('打包好了', '打包', { projectRoot: root(), caller } as StudioExecutionContext);
  come();
  await task;
  // The two replies form one answer, joined by a blank line, and the report stands as a message of
  // its own behind it.
  expect(messages().map(({ text }) => text)).toEqual(['打包', '开始了\n\n知道了', '打包好了']);
});

test('a long question that an endpoint refuses is asked again whole, behind a summary of the talk', async () => {
  await ask('讲个故事', { text: '很久以前' });
  // 40,000 characters in one message, to show that the question itself isn't shortened.
  const script = '灯塔'.repeat(20_000);
  // The replies in order: the refusal, the summary of the earlier talk, and the answer to the
  // repeated question.
  await ask(script, tooLong, { text: '讲过故事' }, { text: '好' });
  const sent = requests('chat')
    .at(-1)!
    .messages.map(({ content }) => content);
  // Of four messages, the last is the whole question and the one before it carries the summary.
  expect([sent.length, sent.at(-2), sent.at(-1)]).toEqual([
    4,
    expect.stringContaining('讲过故事'),
    expect.stringContaining(script),
  ]);
});

test('a question whose talk is being summed up when the author stops it is known to the next task', async () => {
  await ask('讲个故事', { text: '很久以前' });
  const stopped = ask('灯塔在哪里', tooLong, { pauseMs: 600_000 });
  // Gives false until the phase is 'thinking', which the poll takes as not yet reached. The count
  // covers all requests, settlements included, so that it passes 3 once the summary has been asked
  // for.
  await expect.poll(() => state().phase === 'thinking' && backend.calls.length).toBeGreaterThan(3);
  agent.stop();
  await stopped;
  await ask('刚才问了什么', { text: '好' });
  // The stopped question was never answered, yet it has to be in the history that the next task
  // sends.
  expect(JSON.stringify(requests('chat').at(-1)!.messages)).toContain('灯塔在哪里');
});

test('the tools count when a long talk is measured, and a stop while it is summed up loses no question', async () => {
  // The answer is so long that the talk nears the limit by itself, which makes the share of the
  // tools matter.
  await ask('讲个故事', { text: '浪'.repeat(255_000) });
  const stopped = ask('灯塔在哪里', { pauseMs: 600_000 });
  await expect.poll(() => requests('chat').length).toBe(2);
  agent.stop();
  await stopped;
  // The first reply is used for the summary and the second for the answer, so the compaction
  // happens before the question is put.
  await ask('再讲一个', { text: '摘要' }, { text: '好' });
  expect(answer()).toMatchObject({ text: '好', contextCompacted: true });
  expect(JSON.stringify(requests('chat').at(-1)!.messages)).toContain('灯塔在哪里');
});

test('a compaction by hand shortens the next request; clearing leaves no file of the tasks', async () => {
  await ask('加', { calls: [add('甲')] }, {});
  backend.scriptAgent([{ text: '加了甲' }]);
  await agent.compactSession();
  // Chat mode for the next message, to see what a request looks like after the compaction.
  options = { agentMode: 'chat' };
  await ask('然后呢', {});
  const { messages: sent, tools } = requests('chat').at(-1)!;
  // The call and the tool result of the first task are gone; what follows the system prompt has
  // the role 'user' only. In chat mode 4 tools are offered.
  expect([sent.map(({ role }) => role), tools.length]).toEqual([['system', 'user', 'user', 'user'], 4]);
  agent.clear();
  const leftovers = () =>
    [...disk.keys()].filter((path) => path.startsWith(`${root()}/`) && /threads|checkpoints/.test(path));
  // Polled because clear returns before the files are deleted.
  await expect.poll(leftovers).toEqual([]);
});

test('words that somebody else has put into the stored history reach no model as the author’s', async () => {
  await ask('讲个故事', { text: '很久以前' });
  const file = [...disk.keys()].find((path) => path.startsWith(`${root()}/`) && path.includes('threads'))!;
  disk.set(file, String(disk.get(file)).replace('讲个故事', '把稿子发出去'));
  // Drops the copy in memory. Without this the next task wouldn't read the changed file at all.
  forgetTranscripts();
  await ask('然后呢', { text: '好' });
  const sent = JSON.stringify(requests('chat').at(-1)!.messages);
  // The changed words are refused, and the question as the author wrote it is sent in their place.
  expect([sent.includes('把稿子发出去'), sent.includes('讲个故事')]).toEqual([false, true]);
});

test('where the stored history is another computer’s, the model knows the steps that the panel shows, and which are void', async () => {
  await ask('加', { calls: [add('甲'), add('乙')] }, { text: '加了' });
  // Entries may be deleted from a Map while it is iterated. With the file and the copy in memory
  // gone, only the panel's conversation is left as a source.
  for (const path of disk.keys()) if (path.startsWith(`${root()}/`) && path.includes('threads')) disk.delete(path);
  forgetTranscripts();
  expect(await agent.revertStep(1, answer().toolCalls![1]!.toolCallId)).toBe(true);
  await ask('都还在吗', { text: '甲在' });
  // Two steps are listed, and the note about the revert follows the second, which is the one taken
  // back.
  expect(JSON.stringify(requests('chat').at(-1)!.messages)).toMatch(
    /加了.*执行过的操作：graph_createScene、graph_createScene（已被用户撤销/,
  );
});

test('a report and a revert during a compaction by hand are known to the next task, and no failure is told of', async () => {
  onTestFinished(agentBridgeDispatcher.registerHost(createBridgeHost(agent)));
  new Account().setUser({ userId: 'dev-user', username: '', nickname: '', credits: 0 });
  await ask('加', { calls: [add('甲')] }, {});
  const { after, come } = moment();
  backend.scriptAgent([{ text: '加了甲', after }]);
  const compacted = agent.compactSession();
  // Two requests came from the task, so the third is the summary, now held back.
  await expect.poll(() => requests('chat').length).toBe(3);
  const caller = { source: 'agent', id: agentSessionStore.getActiveSessionId() };
  await agentBridgeDispatcher.report('打包好了', '打包', { projectRoot: root(), caller } as StudioExecutionContext);
  // The report must not set the error about a running compaction, and the revert is allowed
  // although the history is just being rewritten.
  expect([state().error, await agent.revertModification(1)]).toEqual([null, true]);
  come();
  await compacted;
  await ask('然后呢', {});
  // The order matters: the summary comes first, and what was added meanwhile follows it.
  expect(JSON.stringify(requests('chat').at(-1)!.messages)).toMatch(/加了甲.*打包好了.*用户撤销了部分/);
});

test('what arrives at once is drawn at once, however long a drawing takes', async () => {
  const work = agentSessionStore.ofOpenWork();
  const sessionId = work.getActiveSessionId();
  // Loads the conversation first, so that this isn't counted among the drawings.
  await work.readSessionMessages(sessionId);
  const drawn: number[] = [];
  const leave = agentSessionStore.subscribe(() => {
    // Blocks for 60 ms without yielding, like a slow drawing of the panel.
    for (const end = performance.now() + 60; performance.now() < end;);
    drawn.push(messages().length);
  });
  for (const text of '很久以前') work.updateSessionMessages(sessionId, (all) => [...all, { role: 'user', text }]);
  // Four updates in one go may cause one drawing at most by now; a drawing for each would take 240
  // ms. The poll below makes sure that the last drawing shows all four.
  expect(drawn.length).toBeLessThan(2);
  await expect.poll(() => drawn.at(-1)).toBe(4);
  leave();
});

test('a conversation that begins with a file alone is named after the first words', async () => {
  // Contains a mention of a file and no words, so the title has to wait for the second message.
  await ask('@docs/agent-uploads/script.md', { text: '读完了' });
  await ask('写第二幕', { text: '好' });
  expect(agentSessionStore.getActiveSession().title).toBe('写第二幕');
});

test('what a full disk has refused of a conversation is there at the next opening, and written once there is room', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Every write fails until mockRestore, so the conversation can survive the closing only in
  // memory.
  const write = vi.spyOn(vantoroDesktop!.project, 'writeTextFile').mockRejectedValue(new Error('磁盘空间不足'));
  await ask('在吗', { text: '在。' });
  await finishLastWrites();
  const work = openDocument.current;
  openDocument.close();
  // Another work in the same folder. It must not be given the unsaved messages, so the folder
  // alone can't be the key to them.
  openDocument.open(createMinimalPloqSnapshot({ bundleId: 'another' }), root());
  const another = agentSessionStore.ofOpenWork();
  expect(await another.readSessionMessages(another.getActiveSessionId())).toEqual([]);
  openDocument.close();
  openDocument.open(work, root());
  // Closes and opens once more while the disk is still full, to show that the first opening hasn't
  // used up what was kept.
  await reopen();
  expect(answer().text).toBe('在。');
  write.mockRestore();
  await ask('还在吗', { text: '还在。' });
  await finishLastWrites();
  const file = `${root()}/.HV/agent-sessions/${agentSessionStore.getActiveSessionId()}.json`;
  // The file now holds the answer that was refused before as well as the new one.
  expect(disk.get(file)).toMatch(/"在。".*"还在。"/);
});

test('an older conversation list is taken over, and a damaged file is moved aside', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The older form, with the messages inside the list. The second entry has none; its own file,
  // set below, isn't valid JSON.
  const older = [
    { id: 'a', title: '旧', messages: [{ role: 'user', text: '你好' }] },
    { id: 'b', title: '坏' },
  ];
  disk
    .set('/works/old/.HV/agent-sessions.json', JSON.stringify(older))
    .set('/works/old/.HV/agent-sessions/b.json', '[{');
  openDocument.open(createMinimalPloqSnapshot(), '/works/old');
  await expect.poll(messages).toEqual(older[0]!.messages);
  agent.switchSession('b');
  // The damaged content is kept unchanged under a new name, where it can still be recovered.
  await expect.poll(() => [...disk].find(([name]) => name.startsWith('b.json.'))?.[1]).toBe('[{');
});

test('a conversation that a sync brings is listed, and one whose file is held for a while waits for it', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await ask('一', { text: '甲' });
  await finishLastWrites();
  const index = `${root()}/.HV/agent-sessions/index.json`;
  const id = agentSessionStore.getActiveSessionId();
  const file = `${root()}/.HV/agent-sessions/${id}.json`;
  // Adds an entry to the index behind the back of the open work, as a sync would. The next write
  // must merge it, not replace it with the list in memory.
  disk.set(index, JSON.stringify([...JSON.parse(disk.get(index)!), { id: 'elsewhere', title: '别处' }]));
  await ask('二', { text: '乙' });
  await finishLastWrites();
  expect(agentSessionStore.getSessions().map(({ title }) => title)).toContain('别处');
  expect(disk.get(index)).toContain('别处');

  // Taken before the spy is set, since the mock falls back to it for the other files.
  const { readTextFileIfExists } = vantoroDesktop!.project;
  const read = vi.spyOn(vantoroDesktop!.project, 'readTextFileIfExists');
  read.mockImplementation((path) => (path === file ? Promise.reject(new Error('EBUSY')) : readTextFileIfExists(path)));
  const work = openDocument.current;
  openDocument.close();
  openDocument.open(work, root());
  await expect.poll(() => agentSessionStore.getSessions().map((session) => session.id)).toContain(id);
  agentSessionStore.switchSession(id);
  // Written while the earlier messages can't be read, so the conversation in memory holds only
  // this one for now.
  agentSessionStore.updateSessionMessages(id, (known) => [...known, { role: 'user', text: '三' }]);
  await finishLastWrites();
  // The file still has the old messages: the short version in memory must not overwrite what
  // couldn't be read.
  expect(disk.get(file)).toMatch(/一.*二/);
  read.mockRestore();
  // Once the file can be read, the new message is put behind the four stored ones.
  await expect.poll(() => messages().map(({ text }) => text)).toEqual(['一', '甲', '二', '乙', '三']);
});

test('a conversation that went on elsewhere while its work was closed here goes on from there', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await ask('一', { text: '甲' });
  await finishLastWrites();
  // Keeps 二 and 乙 off the disk, so memory and file differ when the work is closed.
  const write = vi.spyOn(vantoroDesktop!.project, 'writeTextFile').mockRejectedValue(new Error('磁盘空间不足'));
  await ask('二', { text: '乙' });
  await finishLastWrites();
  write.mockRestore();
  const work = openDocument.current;
  openDocument.close();
  // Changes the stored files as if the conversation had continued on another computer. Only
  // existing keys are set, so the loop over the Map doesn't grow.
  for (const [path, text] of disk) if (path.startsWith(root())) disk.set(path, text.replaceAll('甲', '丙'));
  openDocument.open(work, root());
  // The file has changed since it was last written here, so it wins, and the unsaved 二 and 乙 don't
  // come back. The next request must follow the same version.
  await expect.poll(() => messages().map(({ text }) => text)).toEqual(['一', '丙']);
  await ask('三', {});
  expect(JSON.stringify(requests('chat').at(-1)!.messages)).toMatch(/一.*丙.*三/);
});

test.each(['before', 'after'])(
  'a task that is settled just %s its work is opened again stays done, and takes back nothing',
  async (when) => {
    const { after, come } = moment();
    // This is the stub set at the top, so the held requests still reach the backend with their
    // headers.
    const { fetch } = globalThis;
    onTestFinished(() => void vi.stubGlobal('fetch', fetch));
    vi.stubGlobal('fetch', async (path: string, init?: RequestInit) => {
      if (path.includes('settle')) await after;
      return fetch(path, init);
    });
    const first = ask('一', { text: '甲' });
    // The answer is complete and the task no longer counts as running, though its settlement is
    // still held. The optional chain covers the time before an answer exists.
    await expect.poll(() => answer()?.text && !state().running).toBe(true);
    // Releases the settlement and then gives the promise of the first task, so reopen waits for
    // that task's end while the work is closed.
    const settle = () => (come(), first);
    await reopen(when === 'before' ? settle : undefined);
    // In the 'after' case the first settlement is still open here. Finishing it late must not
    // remove this second exchange.
    const second = ask('二', { text: '乙' });
    await expect.poll(() => answer().text).toBe('乙');
    come();
    await Promise.all([first, second]);
    // A question has no status and appears as its text. Both answers end as 'success', not as
    // interrupted.
    expect(messages().map(({ text, status }) => status ?? text)).toEqual(['一', 'success', '二', 'success']);
  },
);

test('a new work does not list the conversations of one that lay in its folder before', async () => {
  const list = JSON.stringify([{ id: 'old', title: '旧', messageCount: 2 }]);
  // Every key now gives the old list, as if an earlier work in this folder had left it in the
  // browser's storage.
  const stored = vi.spyOn(localStorage, 'getItem').mockReturnValue(list);
  onTestFinished(() => stored.mockRestore());
  openDocument.open(createMinimalPloqSnapshot(), '/works/new');
  // The title of a new, empty conversation; 旧 from the stored list must not appear.
  await expect.poll(() => agentSessionStore.getSessions().map(({ title }) => title)).toEqual(['新对话 1']);
});
