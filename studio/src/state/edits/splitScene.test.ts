import { expect, test } from 'vitest';
import { createMinimalPloqSnapshot, ingestPloqEntries } from '#schema';
import { buildChapter, buildConnection, buildScene, buildWork } from '#schema/testing/work-builder.ts';
import { splitSceneInWork } from './splitScene.ts';

const exit = (id: string, timestamp: number, loopDuration = 0) => ({ id, label: id, timestamp, loopDuration });
const place = (x: number) => ({ canvasPosition: { x, y: 0 } });
const work = ingestPloqEntries(
  buildWork({
    chapters: [
      buildChapter({
        scenes: [
          buildScene('long', {
            ...place(0),
            isEntry: true,
            handles: [exit('early', 3, 4), exit('late', 8), exit('end', 10)],
          }),
          buildScene('aside', place(2000)),
          buildScene('next', { ...place(360), handles: [exit('only', 5)] }),
        ],
        connections: [buildConnection('long', 'early', 'aside'), buildConnection('long', 'late', 'next')],
      }),
      buildChapter({ scenes: [buildScene('far')] }),
    ],
    main: { globalConnections: [buildConnection('long', 'end', 'far')] },
  }),
);
work.chapters[0]!.scenes[0]!.endingType = 'victory';
const split = (splitTime: number, sceneId = 'long') =>
  splitSceneInWork(work, { sceneId, splitTime, part1VideoAssetId: '1.mp4', part2VideoAssetId: '2.mp4' });

test('exits behind the cut go to the second half with all their connections, and a loop ends at the cut', () => {
  const { snapshot, scene1, scene2, relayHandle } = split(4.999);
  expect(scene1).toMatchObject({
    totalDuration: 5,
    endingType: 'failure',
    isEntry: true,
    handles: [exit('early', 3, 2), { timestamp: 5 }],
  });
  expect(scene2).toMatchObject({
    totalDuration: 5,
    endingType: 'victory',
    isEntry: false,
    videoAssetId: '2.mp4',
    handles: [exit('late', 3), exit('end', 5)],
  });
  const { connections, scenes } = snapshot.chapters[0]!;
  expect(
    [...connections, ...snapshot.main.globalConnections].map(({ source, sourceHandle, target }) => [
      source,
      sourceHandle,
      target,
    ]),
  ).toEqual([
    ['long', 'early', 'aside'],
    [scene2.id, 'late', 'next'],
    ['long', relayHandle.id, scene2.id],
    [scene2.id, 'end', 'far'],
  ]);
  expect(new Set(scenes.map(({ canvasPosition }) => JSON.stringify(canvasPosition))).size).toBe(4);
});

test('a scene that has no film and no length yet is cut within the time that it shows', () => {
  const opening = createMinimalPloqSnapshot();
  const request = { sceneId: 'scene-entry', splitTime: 2, part1VideoAssetId: '', part2VideoAssetId: '' };
  const { scene1, scene2 } = splitSceneInWork(opening, request);
  expect(scene1).toMatchObject({ totalDuration: 2, handles: [{ timestamp: 2 }] });
  expect(scene2).toMatchObject({ totalDuration: 3, handles: [{ id: 'handle-entry-end', timestamp: 3 }] });
});

test('a picture stays to its end, and no effect interrupts it at the cut', () => {
  const [enter, leave] = [{ preset: 'shake' }, { preset: 'dipBlack' }];
  const picture = buildScene('a', { coverAssetId: 'a.png', fx: { enter, exit: leave }, handles: [exit('end', 10)] });
  const opened = ingestPloqEntries(buildWork({ chapters: [buildChapter({ scenes: [picture] })] }));
  const request = { sceneId: 'a', splitTime: 4, part1VideoAssetId: '', part2VideoAssetId: '' };
  const { scene1, scene2 } = splitSceneInWork(opened, request);
  expect([scene1, scene2].map(({ coverAssetId }) => coverAssetId)).toEqual(['a.png', 'a.png']);
  expect([scene1, scene2].map(({ fx }) => Object.keys(fx!))).toEqual([['enter'], ['exit']]);
});

test('a cut behind the last exit gives the second half one of its own', () => {
  expect(split(6, 'next').scene2).toMatchObject({ totalDuration: 4, handles: [{ timestamp: 4 }] });
});

test('a cut outside the scene, or of a scene that is gone, is refused', () => {
  for (const time of [0, 10, 10.004]) expect(() => split(time)).toThrow('必须在 0 ~ 10s 之间');
  expect(() => split(5, 'gone')).toThrow('未找到待切分场景: gone');
});
