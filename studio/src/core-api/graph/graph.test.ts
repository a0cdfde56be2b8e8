/*
 * Runs graph operations on small stories and checks the work that results, from new nodes and
 * connections to options, cuts and endings. A test builds a story, opens it with `openTestStudio`,
 * sends operations by their id and then reads the latest state through `work()`. Operations that
 * should succeed go through `call`, and most of those that should fail go through `refusal`, whose
 * text is matched. Connections are written as source, exit and target, as in 'a at-10 b'. Tests
 * that touch video replace the global `vantoroDesktop` with a stub, which must be in place before
 * the operation runs.
 */
import { expect, test, vi } from 'vitest';
import type { PloqSnapshot } from '#schema';
import { atOnce } from '#studio/platform/inPieces.ts';
import { findLongestPath } from '#studio/state/document/storyDurations.ts';
import { reorderChaptersInSnapshot } from '#studio/state/edits/chapters.ts';
import { choice, connect, lines, scene, story } from '#studio/state/edits/testStory.ts';
import { openTestStudio } from '../testStudio.ts';

const at = (x: number, y = 0) => ({ canvasPosition: { x, y } });
/**
 * The label equals the id so that `routes` gives readable ends. `parts` is spread last and can
 * override any of the fields before it.
 */
const entry = (id: string, parts = {}) => scene(id, [10], { isEntry: true, label: id, ...at(0), ...parts });
const next = (id: string, parts = {}) => scene(id, [10], { isEntry: false, label: id, ...parts });

/** Connections by the labels of their ends. */
function routes({ chapters }: PloqSnapshot): string[] {
  const { scenes, interactions, connections } = chapters[0]!;
  const labelOf = (id: string) => [...scenes, ...interactions].find((node) => node.id === id)?.label;
  // Sorting keeps the expectations independent of the order in which connections were stored.
  return connections.map(({ source, target }) => `${labelOf(source)}>${labelOf(target)}`).toSorted();
}

/**
 * Connections between chapters are kept in `main`, not in either chapter, so `story` alone doesn't
 * set them here.
 */
const withCrossing = (work: PloqSnapshot, ...crossing: string[]): PloqSnapshot => ({
  ...work,
  main: { ...work.main, globalConnections: connect(crossing) },
});

// No call here names a source. The interaction therefore goes behind '开场', and the two scenes take
// its exits in order.
test('new nodes continue the main line, fill the open exits in turn, and a scene lasts as long as its video', async () => {
  const getOrGenerateThumbnail = async () => ({ success: true, thumbnailRelativePath: 'a.jpg', duration: 61.5 });
  vi.stubGlobal('vantoroDesktop', { apiRequest: true, project: { getOrGenerateThumbnail } });
  const { call, work } = openTestStudio(story({ scenes: [entry('开场')] }));
  // Two values are outside what is kept: the timeout of 500 ends up as 120, and the empty text
  // becomes '分支 1'.
  await call('graph.createInteraction', {
    label: '岔路',
    timeoutSeconds: 500,
    options: [{ text: '' }, { text: '右' }],
  });
  // The 3 seconds given here lose to the measured 61.5, and the scene's end exit moves to that
  // time too.
  await call('graph.createScene', { label: '左边', videoAssetPath: 'video/a.mp4', durationSeconds: 3 });
  await call('graph.createScene', { label: '右边' });

  expect(routes(work())).toEqual(['岔路>右边', '岔路>左边', '开场>岔路']);
  const { scenes, interactions } = work().chapters[0]!;
  expect(scenes[1]).toMatchObject({ totalDuration: 61.5, handles: [{ timestamp: 61.5 }] });
  expect(interactions[0]).toMatchObject({
    timeoutSeconds: 120,
    stage: { outputs: [{ name: '分支 1' }, { name: '右' }] },
  });
  // Both new scenes are now open ends, so there is no single place to continue from and the
  // suggestion is null.
  expect(await call('graph.getChapter')).toMatchObject({ suggestedConnectFrom: null, openEnds: { length: 2 } });
});

test('a scene joins the chapter that was meant, though that is moved while its video is measured', async () => {
  const { call, context, work } = openTestStudio(story({ scenes: [entry('a')] }, { scenes: [entry('b')] }));
  // The stub swaps the two chapters while the operation waits for the measurement. An index read
  // before the wait then points at the wrong chapter.
  const getOrGenerateThumbnail = async () => {
    context.edit((latest) => reorderChaptersInSnapshot(latest, 0, 1), { description: '' });
    return { success: true, thumbnailRelativePath: 'a.jpg', duration: 5 };
  };
  vi.stubGlobal('vantoroDesktop', { apiRequest: true, project: { getOrGenerateThumbnail } });
  const made = await call('graph.createScene', { label: 'new', videoAssetPath: 'video/b.mp4', chapterIndex: 0 });
  // Index 0 meant the chapter of 'a' when the call was made. That chapter is now at 1, and the
  // answer has to give the new index.
  expect(made).toMatchObject({ chapterIndex: 1 });
  expect(work().chapters.map(({ scenes }) => scenes.map(({ label }) => label))).toEqual([['b'], ['a', 'new']]);
});

test('an inserted node splits the connection and pushes what follows, but never its mount', async () => {
  const scenes = [entry('a'), next('b', at(360)), next('c', at(720))];
  // The last connection closes a loop back to 'a', so a search for everything that follows 'b'
  // also arrives at 'a'.
  const { call, work } = openTestStudio(story({ scenes, connections: ['a at-10 b', 'b at-10 c', 'c at-10 a'] }));
  const { placement } = await call('graph.createScene', { label: 'new', insertIntoNodeId: 'b' });
  expect(placement).toMatchObject({ movedNodeIds: ['b', 'c'], needsFormat: false });
  expect(routes(work())).toEqual(['a>new', 'b>c', 'c>a', 'new>b']);
  // The new scene takes the place of 'b' at 360, while 'b' goes from 360 to 720 and 'c' from 720
  // to 1080. 'a' stays at 0. The new scene is last in the list, which is why 360 comes last.
  expect(work().chapters[0]!.scenes.map(({ canvasPosition }) => canvasPosition?.x)).toEqual([0, 720, 1080, 360]);
});

test('a chapter that was emptied starts with the next scene, and one that leads on is no ending', async () => {
  const { call, work } = openTestStudio(story({ scenes: [entry('a')] }));
  await call('graph.deleteNodes', { nodeIds: ['a'] });
  // 'first' asks to be a victory, but 'last' follows it, hence the one warning.
  const line = [{ name: 'first', endingType: 'victory' }, { name: 'last' }];
  expect(await call('graph.batchCreateStoryBranch', { scenes: line })).toMatchObject({ warnings: { length: 1 } });
  const [first, last] = work().chapters[0]!.scenes;
  expect([first!.isEntry, last!.isEntry]).toEqual([true, false]);
  // Inserting before `last` gives this scene a successor at once, so its wish for 'victory' is
  // turned down with a warning while the scene is still made.
  const between = { label: 'between', insertIntoNodeId: last!.id, endingType: 'victory' };
  expect(await call('graph.createScene', between)).toMatchObject({
    scene: { endingType: 'failure' },
    warnings: [expect.stringContaining('仍为 failure')],
  });

  await call('graph.deleteNodes', { nodeIds: work().chapters[0]!.scenes.map(({ id }) => id) });
  // The new scene is made the entry without being asked to, because the chapter has no nodes left.
  expect(await call('graph.createScene', { label: 'anew' })).toMatchObject({ scene: { isEntry: true } });
});

test('a slot leads to one node, however it was written and in whichever chapter that node is', async () => {
  const first = { scenes: [entry('a'), next('b')], interactions: [choice('q', ['go'])], connections: ['q stage-go a'] };
  // The exit of 'q' is stored under the form 'stage-go', and 'b' leads to a scene in the second
  // chapter. Both count as taken, which leaves 'a' as the only open end.
  const { call, refusal, work } = openTestStudio(withCrossing(story(first, { scenes: [entry('far')] }), 'b at-10 far'));
  expect((await call<{ openEnds: { id: string }[] }>('graph.getChapter')).openEnds.map(({ id }) => id)).toEqual(['a']);

  // The bare id 'go' has to be recognised as the exit that is stored as 'stage-go'. Otherwise one
  // exit would get two connections.
  const toB = { sourceNodeId: 'q', targetNodeId: 'b', sourceHandleId: 'go' };
  expect(await refusal('graph.connectNodes', toB)).toMatch(/^CONNECTION_CONFLICT .*option-go 已连接 a/);
  // An id that merely ends in 'go' isn't matched loosely. The refusal names the exit that does
  // exist.
  expect(await refusal('graph.connectNodes', { ...toB, sourceHandleId: 'x-go' })).toMatch(
    /^HANDLE_NOT_FOUND .*option-go/,
  );
  await call('graph.connectNodes', { ...toB, replaceExisting: true });
  // The old connection is gone rather than kept beside the new one, and the new one is stored in
  // the form 'option-go'.
  expect(work().chapters[0]!.connections).toEqual(connect(['q option-go b']));

  expect(await refusal('graph.connectNodes', { sourceNodeId: 'b', targetNodeId: 'a' })).toMatch(/已连接 far/);
  // The count covers both lists: the connection from 'q' to 'b' inside the chapter and the one
  // from 'b' to 'far' in `main`.
  expect(await call('graph.deleteNodes', { nodeIds: ['b'] })).toEqual({ deletedNodeIds: ['b'], removedEdgesCount: 2 });
  expect(work().main.globalConnections).toEqual([]);
});

test('what follows an opening scene leaves by its end, not by a decision before it', async () => {
  // With a total length of 0 the end exit sits at 0 and 'menu' at 1, so picking the exit with the
  // latest time would choose the wrong one.
  const handles = Object.entries({ 'handle-entry-end': 0, menu: 1 }).map(([id, timestamp]) => {
    return { id, timestamp, label: id, loopDuration: 0, loopVolume: 0 };
  });
  const { call, work } = openTestStudio(story({ scenes: [entry('a', { totalDuration: 0, handles }), next('b')] }));
  await call('graph.connectNodes', { sourceNodeId: 'a', targetNodeId: 'b' });
  expect(work().chapters[0]!.connections).toEqual(connect(['a handle-entry-end b']));
});

test('a new scene follows the end of a film; a choice takes the trigger that was set for it', async () => {
  const filmed = story({ scenes: [scene('a', [4, 10], { isEntry: true })] });
  const exits = ({ chapters }: PloqSnapshot) => chapters[0]!.connections.map(({ sourceHandle }) => sourceHandle);
  // Three ways of adding a scene must pick the same exit: without a source, with a source, and as
  // a batch. Each round opens `filmed` anew, so both exits are free again.
  for (const [id, parameters] of [
    ['graph.createScene', { label: 'next' }],
    ['graph.createScene', { label: 'next', connectFromNodeId: 'a' }],
    ['graph.batchCreateStoryBranch', { scenes: [{ name: 'next' }] }],
  ] as const) {
    const { call, work } = openTestStudio(filmed);
    await call(id, parameters);
    await call('graph.createInteraction', { label: 'q', options: [{ text: 'x' }], connectFromNodeId: 'a' });
    // The scene takes the end at 10 and leaves the exit at 4, which the interaction then gets.
    expect(exits(work())).toEqual(['at-10', 'at-4']);
  }
});

test('a new scene follows the film, not the question in its middle, unless that always leads away', async () => {
  // Each row gives the exits of 'a', the connections already there and the exit expected for the
  // new scene. In the third row the question leads on to 'b', so the story continues from 'b'
  // although the end exit of 'a' is still free.
  for (const [exits, connections, source] of [
    [[4, 10], ['a at-4 hit'], 'a at-10'],
    [[4, 10], ['a at-4 hit', 'a at-10 b'], 'b at-10'],
    [[4, 10], ['a at-4 hit', 'hit option-go b'], 'b at-10'],
    // Without an end exit, the film stops at its last question.
    [[4], ['a at-4 hit'], 'hit option-go'],
  ] as const) {
    // 'b' is present in each row, even where nothing leads to it, and must not be chosen there
    // just for being the last scene.
    const scenes = [scene('a', [...exits], { isEntry: true }), next('b')];
    const asked = { scenes, interactions: [choice('hit', ['go'])], connections: [...connections] };
    const { call, work } = openTestStudio(story(asked));
    const { sceneId } = await call('graph.createScene', { label: 'next' });
    // The connections that were there stay as they were, in the same order, and the new one comes
    // after them.
    expect(lines(work().chapters[0]!.connections)).toEqual([...connections, `${source} ${String(sceneId)}`]);
  }
});

test('an answer says in which chapter and on which exit a node was made, and a refusal where the node is', async () => {
  const asked = { scenes: [entry('b')], interactions: [choice('q', ['key', 'code'])], connections: ['b at-10 q'] };
  const { call, refusal } = openTestStudio(story({ scenes: [entry('a')] }, asked));
  // 'q' has two free exits and no exit is named, so the first is used and the other is offered in
  // `otherFreeExits`.
  const made = { label: '密码锁', chapterIndex: 1, connectFromNodeId: 'q' };
  const [key, code] = ['key', 'code'].map((name) => ({ sourceHandle: `option-${name}`, name }));
  expect(await call('graph.createScene', made)).toMatchObject({
    chapterIndex: 1,
    connectedFrom: { nodeId: 'q', ...key, otherFreeExits: [code] },
  });
  const branch = { branchName: '试', chapterIndex: 1, scenes: [{ name: '试' }], connectFromNodeId: 'q' };
  // The exit is given as the bare 'code', and the answer returns it as 'option-code'. It was the
  // last free one, so `otherFreeExits` is left out instead of being empty.
  const built = await call('graph.batchCreateStoryBranch', { ...branch, connectFromHandleId: 'code' });
  expect(built).toMatchObject({ chapterIndex: 1, connectedFrom: { nodeId: 'q', ...code } });
  expect(built.connectedFrom).not.toHaveProperty('otherFreeExits');

  // None of these calls gives a chapter, and 'q' isn't in the first one. The refusal has to end
  // with the index that a second attempt needs, also for operations outside the graph group.
  for (const [id, parameters] of Object.entries({
    'graph.getNode': { nodeId: 'q' },
    'graph.createScene': { label: 'x', connectFromNodeId: 'q' },
    'stage.addOutput': { nodeId: 'q', name: 'x' },
    'interaction.getInteractionDetails': { interactionId: 'q' },
  }))
    expect(await refusal(id, parameters)).toMatch(/_NOT_FOUND .*chapterIndex: 1$/);
  // An index wouldn't help here, since the two nodes are in different chapters. The refusal asks
  // for nodes of the same chapter instead.
  const across = { sourceNodeId: 'a', targetNodeId: 'q' };
  expect(await refusal('graph.connectNodes', across)).toMatch(/_NOT_FOUND .*同一章的节点$/);
});

test('whoever adds what no viewer comes to is told so', async () => {
  const { call } = openTestStudio(story({ scenes: [entry('a'), next('b')], connections: ['a at-10 b'] }));
  const unreached = (id: unknown) => expect.stringContaining(`还没有连线通向 ${String(id)}，`);
  // The one exit of 'a' already leads to 'b'. The scene is still made, but without a connection,
  // and the warning names its id.
  const loose = await call('graph.createScene', { label: '离开', connectFromNodeId: 'a' });
  expect(loose.warnings).toEqual([unreached(loose.sceneId)]);
  expect(await call('graph.createScene', { label: '天亮', connectFromNodeId: 'b' })).not.toHaveProperty('warnings');

  // '出门' isn't among the scenes of the batch. The branch is built all the same, and that option's
  // exit stays open.
  const options = [
    { label: '进', targetSceneName: '进屋' },
    { label: '走', targetSceneName: '出门' },
  ];
  const branch = { branchName: '门', scenes: [{ name: '进屋' }], interaction: { name: '门前', options } };
  const fork = await call('graph.batchCreateStoryBranch', { ...branch, connectFromNodeId: loose.sceneId });
  // The whole list is compared, so the batch must not warn again of the scene it starts from,
  // though nothing leads to that one either.
  expect(fork.warnings).toEqual(['本批没有场景「出门」，分支「走」的出口尚未连线']);
});

test('a branch is built in one step from loosely named fields', async () => {
  const { call, work } = openTestStudio(story({ scenes: [entry('开场', { endingType: 'victory' })] }));
  // Scenes are named by `label` or `name`, and options point to them by index or by label. '等' has
  // no target, so no route from it is expected below.
  await call('graph.batchCreateStoryBranch', {
    scenes: [{ label: '门口' }, { name: '进屋' }, { name: '离开' }, { name: '天亮' }],
    interaction: {
      label: '抉择',
      options: [
        { text: '进', targetIndex: 1 },
        { text: '走', targetSceneLabel: '离开', isEnding: true },
        { text: '等' },
      ],
    },
    mergeConnections: [{ source: '进屋', target: '天亮' }],
  });
  expect(routes(work())).toEqual(['开场>门口', '抉择>离开', '抉择>进屋', '进屋>天亮', '门口>抉择']);
  expect(atOnce(findLongestPath(work()))).toBe(55);
  const [opening] = work().chapters[0]!.scenes;
  // The opening was a victory until the batch was put behind it. As it now leads on, its ending
  // type falls back to 'failure'.
  expect(opening?.endingType).toBe('failure');
  // The refused ending type is missing from `changedFields`, while the rest of the update goes
  // through.
  expect(await call('graph.updateNode', { nodeId: opening?.id, label: '开场', endingType: 'victory' })).toMatchObject({
    changedFields: ['label'],
    warnings: [expect.stringContaining('仍为 failure')],
  });
  // From index 2 on these are '进屋', '离开' and '天亮'. The two branch targets share a column, 110
  // above and below the middle, and the scene where one of them goes on is a column further.
  // `isEnding` made '离开' a victory.
  expect(work().chapters[0]!.scenes.slice(2)).toMatchObject([
    at(1080, -110),
    { ...at(1080, 110), endingType: 'victory' },
    at(1440),
  ]);
  await call('graph.batchCreateStoryBranch', { scenes: [{ label: '序幕', isEntry: true }] });
  // The new entry takes the role from '开场', so that the chapter keeps a single one.
  expect(work().chapters[0]!.scenes.flatMap(({ label, isEntry }) => (isEntry ? label : []))).toEqual(['序幕']);
});

// Some rows fail on their own fields and others on a node or chapter that doesn't exist. In the
// conflict row 'x' already leads to 'y' as the next scene of the batch, so its exit can't also
// lead to 'a'.
test.each([
  ['graph.createScene', { label: 'x', connectFromNodeId: 'none' }, 'NODE_NOT_FOUND'],
  ['graph.createScene', { label: 'x', durationSeconds: 0 }, 'INVALID_ARGUMENT'],
  ['graph.createScene', { label: 'x', videoAssetPath: '.HV/certs/release.key.pk8' }, 'INVALID_PATH'],
  ['graph.createInteraction', { label: 'x', options: [{ text: 'y', targetNodeId: 'none' }] }, 'NODE_NOT_FOUND'],
  ['graph.batchCreateStoryBranch', { scenes: [{ name: 'x' }], chapterId: 'none' }, 'CHAPTER_NOT_FOUND'],
  [
    'graph.batchCreateStoryBranch',
    { scenes: [{ name: 'x' }, { name: 'y' }], mergeConnections: [{ from: 'x', to: 'a' }] },
    'CONNECTION_CONFLICT',
  ],
  [
    'graph.batchCreateStoryBranch',
    { scenes: [{ name: 'x' }], interaction: { name: 'q', options: [{ label: 'y', targetIndex: 0.5 }] } },
    'INVALID_ARGUMENT',
  ],
  ['graph.deleteChapter', { chapterIndex: 0 }, 'UNSUPPORTED_OPERATION'],
])('%s %j leaves nothing behind', async (id, parameters, code) => {
  const { refusal, work } = openTestStudio(story({ scenes: [entry('a')] }));
  const before = work();
  expect(await refusal(id, parameters)).toMatch(code);
  // This compares identity, not content: a refused call must leave the very same snapshot, without
  // even an edit that changes nothing.
  expect(work()).toBe(before);
});

test('a new length moves the end exit, and deleting a chapter keeps the labels of the others', async () => {
  const { call, work } = openTestStudio(story({ scenes: [entry('a')] }));
  // The spaces around the id are ignored. `prompt` isn't a field of a scene, so it's left out of
  // `changedFields` instead of causing a refusal.
  const update = { nodeId: ' a ', prompt: 'ignored', durationSeconds: 4, position: { x: 0.5, y: 1 } };
  expect(await call('graph.updateNode', update)).toEqual({
    nodeId: 'a',
    changedFields: ['durationSeconds', 'position'],
  });
  expect(work().chapters[0]!.scenes[0]).toMatchObject({ totalDuration: 4, handles: [{ timestamp: 4 }], ...at(0.5, 1) });
  // The length is stored as `totalDuration`, and the name used in the call must not leave a second
  // field behind.
  expect(work().chapters[0]!.scenes[0]).not.toHaveProperty('duration');

  await call('graph.createChapter', { title: '终局', label: '尾声' });
  // A second chapter exists by now, so the first may go. The remaining one moves to index 0 but
  // keeps the label it was given.
  await call('graph.deleteChapter', { chapterIndex: 0 });
  expect(work().main.chapters).toMatchObject([{ index: 0, label: '尾声', title: '终局' }]);
});

test('rewritten options keep their exits, buttons and connections', async () => {
  const { call, refusal, work } = openTestStudio(story({ scenes: [entry('a'), next('b')] }));
  const options = [
    { text: '留', targetNodeId: 'a' },
    { text: '走', targetNodeId: 'b' },
  ];
  const { interactionId: nodeId } = await call('graph.createInteraction', { label: 'q', options });
  // This is a function because each edit yields new state. A stage read once would show the
  // options before the rewrite.
  const stage = () => work().chapters[0]!.interactions[0]!.stage!;
  const [stay, go] = stage().outputs.map(({ id }) => id);

  // The three options cover the three ways to find an exit: '新' matches none and gets a new id,
  // '快走' is found by its id despite the new text, and '留' by its text. The empty target removes
  // the connection of '留'.
  const rewritten = [{ text: '新' }, { id: go, text: '快走' }, { text: '留', targetNodeId: '' }];
  await call('graph.updateInteractionOptions', { nodeId, options: rewritten });
  expect(stage().outputs).toMatchObject([{ name: '新' }, { id: go, name: '快走' }, { id: stay }]);
  // The exits follow the order of the list, whereas the buttons keep theirs and the new one is
  // added at the end.
  expect(stage().entities.map(({ visual }) => visual.text)).toEqual(['留', '快走', '新']);
  expect(routes(work())).toEqual(['a>q', 'q>b']);

  const variableEffects = [{ variableName: 'none', operator: '+', value: 1 }];
  for (const [option, reason] of [
    [{ variableEffects }, '未找到变量'],
    [{ id: 'timeout' }, '保留给倒计时'],
  ] as const) {
    const parameters = { nodeId, options: [{ text: '留', ...option }] };
    expect(await refusal('graph.updateInteractionOptions', parameters)).toMatch(reason);
  }
});

test('a video is cut only at a time that fits, and never into the work that was opened meanwhile', async () => {
  const sliceVideoSegment = vi.fn<(...args: unknown[]) => Promise<unknown>>(async (_root, _video, outputPath) => ({
    outputPath,
  }));
  vi.stubGlobal('vantoroDesktop', { project: { sliceVideoSegment } });
  const filmed = story({ scenes: [entry('a', { videoAssetId: 'a.mp4' }), next('b')], connections: ['a at-10 b'] });
  const { call, refusal, work } = openTestStudio(filmed);
  // The scene is 10 seconds long, so a cut at 9.999 would leave next to nothing for the second
  // part. It must be refused before a file is made.
  expect(await refusal('graph.splitScene', { sceneId: 'a', splitTime: 9.999 })).toMatch('INVALID_SPLIT_TIME');
  expect(sliceVideoSegment).not.toHaveBeenCalled();

  await call('graph.splitScene', { sceneId: 'a', splitTime: 4.999, part2Label: 'later' });
  // The cut asked for at 4.999 is made at 5. The fourth argument holds the times, and the last
  // call is the one for the second part.
  expect(sliceVideoSegment.mock.lastCall?.[3]).toEqual({ startTimeSec: 5 });
  // The second part takes over the connection to 'b', and the first now leads to the second.
  expect(routes(work())).toEqual(['a>later', 'later>b']);
  expect(work().chapters[0]!.scenes.map(({ videoAssetId }) => videoAssetId)).toEqual([
    'a_part1.mp4',
    'a_part2.mp4',
    '',
  ]);

  // Another work is opened while the cut is running. The result belongs to the earlier one, so the
  // call has to end in a refusal.
  sliceVideoSegment.mockImplementationOnce(async () => ({ outputPath: 'x.mp4', next: openTestStudio(filmed) }));
  expect(await refusal('graph.splitScene', { sceneId: 'a', splitTime: 2 })).toMatch('NO_ACTIVE_SNAPSHOT');
});

test('a last scene that asks something midway is an ending for every tool, one that is always left before is none', async () => {
  const endingStage = { failure: { entities: [{ id: 'title', type: 'text' }] } };
  const scenes = [entry('a'), ...['left', 'last'].map((id) => scene(id, [5, 10], { isEntry: false, endingStage }))];
  const interactions = [choice('q', ['x']), choice('p', ['x', 'y'])];
  // Both scenes ask something at 5 and have a free end at 10. The only option of 'q' leads on, so
  // 'left' doesn't play to its end. Option 'y' of 'p' leads nowhere, so 'last' still can.
  const connections = ['a at-10 left', 'left at-5 q', 'q option-x last', 'last at-5 p', 'p option-x a'];
  const { call, work } = openTestStudio(story({ scenes, interactions, connections }));
  const roleOf = async (nodeId: string) => (await call('graph.getNode', { nodeId })).sceneRole;
  expect([await roleOf('left'), await roleOf('last')]).toEqual(['continuation', 'terminal-candidate']);
  expect(await call('graph.listEndingScenes')).toMatchObject([{ id: 'last', isCustom: true }]);
  const { issues } = await call('project.getPloqExportSummary');
  const warned = (issues as { message: string; nodeId: string }[]).filter(({ message }) =>
    /不会在正常播放/.test(message),
  );
  // The export check has to agree with `sceneRole`: the ending stage of 'left' is reported as not
  // shown in normal play, that of 'last' isn't.
  expect(warned.map(({ nodeId }) => nodeId)).toEqual(['left']);

  const reset = (id: string) => call('themes.applyDefaultEndingStage', { variant: 'failure', sceneIds: [id] });
  await expect(reset('left')).rejects.toThrow('不是所选类型的终局场景');
  // The same reset that was refused for 'left' is accepted here and removes the scene's own
  // failure stage.
  await reset('last');
  expect(work().chapters[0]!.scenes[2]!.endingStage?.failure).toBeUndefined();
});
