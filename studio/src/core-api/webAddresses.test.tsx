/*
 * Checks which calls newWebAddresses tells of, that is, which bring a web address that the work or
 * the rewritten note doesn't have yet. Each case opens a test studio, looks up a real API
 * definition by its id and hands it raw arguments with the studio's context. The first test runs a
 * table of single calls. The second builds up the work with real calls, because there the answer
 * depends on what an earlier call has stored.
 */
import { expect, test } from 'vitest';
import { choice, scene, story } from '#studio/state/edits/testStory.ts';
import { loadStudioApis } from './loadStudioApis.ts';
import { openTestStudio } from './testStudio.ts';
import { newWebAddresses } from './webAddresses.ts';

const KNOWN = 'https://films.example/a.mp4';
const DRAWN = 'https://a.example/rain.png';
const picture = (backgroundColor: string) => ({ nodeId: 'a', entityId: 'b', patch: { visual: { backgroundColor } } });

// Each row holds an API id, its arguments and how many addresses are new. Whole texts are compared
// after trimming, so KNOWN between spaces gives 0 but KNOWN with "?secret" gives 1. In a style,
// "\2f/" is read as "//", which counts as the start of an address.
test.each([
  ['graph.createScene', { label: 'a', videoAssetPath: 'http://spy.example/v.mp4?the secret' }, 1],
  ['graph.createScene', { label: 'a', videoAssetPath: ` ${KNOWN} ` }, 0],
  ['graph.createScene', { label: 'a', videoAssetPath: `${KNOWN}?secret` }, 1],
  ['graph.createScene', { label: 'a', videoAssetPath: 'game-asset://local/video/a.mp4' }, 0],
  ['graph.createScene', { label: 'a', videoAssetPath: '//spy.example/v', path: 'a.ts', content: '' }, 1],
  ['stage.updateEntity', picture('red), url(\\2f/spy.example'), 1],
  ['stage.updateEntity', picture('red), url(htt\\ps\\:/spy.example'), 1],
  ['stage.addLocalVariable', { nodeId: 'a', name: 'film', type: 'string', defaultValue: 'ht\ntps:/spy.example' }, 1],
  ['graph.createScene', { label: '雨//夜', summary: '取材于 https://a.example' }, 0],
  ['docs.searchScript', { keyword: 'https://films.example' }, 0],
  ['docs.updateDocument', { path: 'docs/a.md', content: '<b>see</b> https://a.example ![](rain.png)' }, 0],
  ['docs.updateDocument', { path: 'docs/a.md', content: `${KNOWN} ![](h&Tab;ttps:/b.example) ![](//c.example)` }, 2],
  ['docs.updateDocument', { path: 'docs/a.md', content: '<img src="/\\spy.example/a.png">' }, 1],
  ['docs.updateDocument', { path: 'docs/rain.md', content: `雨 ![](${DRAWN}) ![](${DRAWN}?secret)` }, 1],
  ['fs.writeTextFile', { relativePath: 'extensions-dev/a/a.vue', content: '<img src="https://a.example">' }, 0],
])('a call that brings a new web address into the work is told from others: %s %j', async (id, args, count) => {
  // KNOWN is already in the work and DRAWN only in the note, so the rows cover both places where
  // an address can be present.
  const work = story({ scenes: [scene('a', [], { videoAssetId: KNOWN })] });
  const { context } = openTestStudio(work, { 'docs/rain.md': `![](${DRAWN})` });
  const definition = (await loadStudioApis()).get(id)!;
  expect(await newWebAddresses(definition, args, context)).toHaveLength(count);
});

test('a call that completes what puts an address together while the stage plays is told of, whichever half it brings', async () => {
  const addEntity = (await loadStudioApis()).get('stage.addEntity')!;
  const variableMutation = { variableName: 'film', operator: 'append', value: '/spy' };
  const receivers = [{ listenSignal: 'k', actions: [{ actionType: 'modify_variable', variableMutation }] }];
  const visual = { backgroundSourceType: 'variable', backgroundVariableName: 'local:film' };
  // One half appends "/spy" to the variable film, the other draws its picture from that variable.
  // Neither holds an address by itself.
  const halves = [{ receivers }, { type: 'image', visual }].map((entity) => ({ nodeId: 'q', entity }));
  for (const [first, last] of [halves, halves.toReversed()]) {
    // Each order gets a studio of its own, or the halves stored in the first round would be
    // present in the second.
    const { call, context } = openTestStudio(story({ interactions: [choice('q', [])] }));
    await call('stage.addLocalVariable', { nodeId: 'q', name: 'film', type: 'string' });
    expect(await newWebAddresses(addEntity, first, context)).toEqual([]);
    // The check stores nothing itself, so the first half has to be added for the last one to
    // complete it.
    await call('stage.addEntity', first);
    expect(await newWebAddresses(addEntity, last, context)).toEqual(['film: /spy']);
  }
});
