/*
 * Runs the interaction operations by their public names against a small story opened in a test
 * studio. Each test calls setUp for a story of its own, makes a few calls in order, and then reads
 * the resulting work or expects a refusal. Later steps in a test build on earlier ones, so their
 * order matters.
 */
import { expect, test } from 'vitest';
import { OFFICIAL_VOICE_ID } from '#core';
import { createTestExtension } from '#studio/player-extensibility/mounts/testExtension.ts';
import { choice, connect, lines, scene, story } from '#studio/state/edits/testStory.ts';
import { openTestStudio } from '../testStudio.ts';

/**
 * Scene a lasts 10 seconds with handles at 4 and 10, so at-10 is its end exit. The handle at-4 is
 * connected both within the chapter and globally, which lets the removal test check both lists.
 * chapter is a function because edits replace the work, and a stored chapter would be out of date.
 */
function setUp() {
  const work = story({
    scenes: [scene('a', [4, 10], { totalDuration: 10 }), scene('b')],
    interactions: [choice('ask', ['yes'])],
  });
  work.chapters[0]!.connections = connect(['a at-4 ask', 'a at-10 b']);
  work.main.globalConnections = connect(['a at-4 b']);
  const studio = openTestStudio(work);
  return { ...studio, chapter: () => studio.work().chapters[0]! };
}

test('handles stay in order within the scene; the end exit stays, and a removed handle takes its connections', async () => {
  const { call, refusal, work, chapter } = setUp();
  const { handleId } = await call('interaction.addTimelineHandle', { sceneId: 'a', timestamp: -3 });
  await call('interaction.updateTimelineHandle', { sceneId: 'a', handleId: 'at-4', timestamp: 99, loopVolume: 500 });
  // Values out of range are clamped: -3 to 0, 99 to the scene's 10 seconds, and volume 500 to 100.
  // The list is ordered by time, and at-4, now also at 10, comes after the end exit.
  expect(chapter().scenes[0]!.handles).toMatchObject([
    { id: handleId, timestamp: 0, label: '打点 3' },
    { id: 'at-10' },
    { id: 'at-4', timestamp: 10, loopVolume: 100 },
  ]);
  // The end exit can be neither moved nor removed.
  for (const name of ['update', 'remove']) {
    const parameters = { sceneId: 'a', handleId: 'at-10', timestamp: 1 };
    expect(await refusal(`interaction.${name}TimelineHandle`, parameters)).toContain('完播出口');
  }
  await call('interaction.removeTimelineHandle', { sceneId: 'a', handleId: 'at-4' });
  expect(lines([...chapter().connections, ...work().main.globalConnections])).toEqual(['a at-10 b']);
});

test('a layer is mounted, set up key by key, and unmounted', async () => {
  const { call, refusal, work, context } = setUp();
  const layer = { extensionId: OFFICIAL_VOICE_ID, nodeId: 'ask' };
  const layers = async () =>
    (await call('interaction.getInteractionDetails', { interactionId: 'ask' })).interactionLayers;
  const before = work();
  expect(await refusal('interaction.setLayerConfig', { ...layer, config: {} })).toContain('RUNTIME_BINDING_NOT_FOUND');
  expect(await call('interaction.unmountLayer', layer)).toMatchObject({ removed: 0 });
  // Comparing by identity shows that the refused call and the unmounting without a binding made no
  // new snapshot.
  expect(work()).toBe(before);

  await call('interaction.configureVoiceIntent', { interactionId: 'ask', enabled: true, freezeMode: 'none' });
  // The unknown key is reported, not refused, and align is written although colour is ignored.
  expect(
    await call('interaction.setLayerConfig', { ...layer, config: { align: 'left', colour: 'red' } }),
  ).toMatchObject({
    ignoredParameters: ['config.colour'],
  });
  expect(await call('interaction.mountLayer', layer)).toMatchObject({ kind: 'official', viewId: 'input' });
  // After mounting again, freezeMode from the first call and align from the second are both still
  // there.
  expect(await layers()).toMatchObject([{ ...layer, enabled: true, config: { freezeMode: 'none', align: 'left' } }]);
  expect(await refusal('interaction.setLayerConfig', { ...layer, config: { align: 'up' } })).toContain(
    'RUNTIME_CONFIG_INVALID',
  );
  // A second extension with an interaction view tries to take the same node. The refusal names the
  // layer that holds it.
  context.edit((now) => ({ ...now, runtimeExtensions: [createTestExtension('dice', ['roll'])] }), { description: '' });
  expect(await refusal('interaction.mountLayer', { extensionId: 'dice', nodeId: 'ask' })).toContain(
    `已由 ${OFFICIAL_VOICE_ID}`,
  );
  expect(await call('interaction.unmountLayer', layer)).toMatchObject({ removed: 1 });
  expect(await layers()).toEqual([]);
});

test('the older way of dressing a branch changes only what it names, and anchors by its reference', async () => {
  const { call, chapter } = setUp();
  const entities = () => chapter().interactions[0]!.stage!.entities;
  const configure = (parameters: object) =>
    call('interaction.configureAdvancedOption', { interactionId: 'ask', optionId: 'yes', ...parameters });
  // The branch already has a button, kept here to compare with: the next call may change x and the
  // text colour and nothing else.
  const [button] = entities();
  await configure({ buttonEntity: { x: 0.2, optionTextColor: 'red' } });
  expect(entities()).toEqual([
    { ...button, transform: { ...button!.transform, x: 0.2 }, visual: { ...button!.visual, fontColor: 'red' } },
  ]);
  await configure({
    bgType: 'image',
    bgImageAssetId: 'map.png',
    bgNaturalRatio: 2,
    imageEntity: { assetId: 'key.png' },
  });
  // The reference applies to the whole branch: the existing button moves to the new anchor too,
  // and the new image starts with it.
  const anchor = { anchorMode: 'device', referenceRatio: 2 };
  expect(entities()).toMatchObject([anchor, { ...anchor, id: 'yes_image', visual: { backgroundAssetId: 'key.png' } }]);
});

test('an effect replaces its own slot alone', async () => {
  const { call, chapter } = setUp();
  const fx = { enter: { preset: 'fade' }, hit: { preset: 'flash' } };
  // The node follows the theme at first, hence one warning.
  expect(await call('interaction.updateFx', { interactionId: 'ask', fx })).toMatchObject({ warnings: { length: 1 } });
  await call('interaction.updateFx', { interactionId: 'ask', inheritThemeFx: false, fx });
  await call('interaction.updateFx', { interactionId: 'ask', fx: { enter: { intensity: 'l' } } });
  expect(chapter().interactions[0]).toMatchObject({
    inheritThemeFx: false,
    fx: { enter: { preset: 'none', intensity: 'l' }, hit: { preset: 'flash' } },
  });
});
