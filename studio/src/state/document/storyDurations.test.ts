import { expect, test } from 'vitest';
import { createMinimalPloqSnapshot, ingestPloqEntries } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { calculateBlueprintDurations, formatBlueprintDuration } from './storyDurations.ts';

type Raw = Record<string, unknown>;

const scene = (id: string, totalDuration: number, exits: number[] = [totalDuration], parts: Raw = {}) =>
  buildScene(id, {
    totalDuration,
    handles: exits.map((timestamp) => ({ id: `at-${timestamp}`, timestamp, label: '' })),
    ...parts,
  });
const choice = (id: string, exits: string[]) =>
  buildInteraction(id, { stage: { outputs: exits.map((exit) => ({ id: exit, name: exit })) } });

/** Connections are written as "source handle target". */
function longestPath(...chapters: { scenes: Raw[]; interactions?: Raw[]; connections?: string[] }[]): number {
  const work = buildWork({
    chapters: chapters.map(({ connections = [], ...nodes }) => {
      const lines = connections.map((line) => line.split(' ') as [string, string, string]);
      return buildChapter({ ...nodes, connections: lines.map((line) => buildConnection(...line)) });
    }),
  });
  return calculateBlueprintDurations(ingestPloqEntries(work)).maxPathDurationSeconds;
}

test('a way on counts when it is longer than the rest of the scene', () => {
  const scenes = [scene('a', 60, [20]), scene('b', 100), scene('c', 10)];
  expect(longestPath({ scenes, connections: ['a at-20 b'] })).toBe(120);
  expect(longestPath({ scenes, connections: ['a at-20 c'] })).toBe(60);
  expect(longestPath({ scenes: [] }, { scenes })).toBe(0);
});

test('the scenes of a new work count as long as players see them', () => {
  const durations = calculateBlueprintDurations(createMinimalPloqSnapshot());
  expect(durations).toMatchObject({ formattedTotalDuration: '5秒', formattedMaxPathDuration: '5秒' });
});

test('a choice without a way on resumes the scene that led to it, whichever that was', () => {
  const [open, plain] = [choice('open', ['stay']), choice('plain', ['on'])];
  const scenes = [scene('a', 60, [10, 40]), scene('c', 50)];
  expect(longestPath({ scenes, interactions: [open], connections: ['a at-10 open', 'a at-40 c'] })).toBe(90);

  // Both scenes share the choices, and the second one has more left to show.
  const shared = [scene('s', 10, [1, 9]), scene('short', 20, [10]), scene('long', 500, [10])];
  const connections = ['s at-1 short', 's at-9 long', 'short at-10 plain', 'long at-10 plain', 'plain option-on open'];
  expect(longestPath({ scenes: shared, interactions: [open, plain], connections })).toBe(509);
});

test('a victory leads on into the next chapter', () => {
  const next = { scenes: [scene('other', 500), scene('entry', 30, [30], { isEntry: true })] };
  expect(longestPath({ scenes: [scene('a', 60, [], { endingType: 'victory' })] }, next)).toBe(90);
  expect(longestPath({ scenes: [scene('a', 60)] }, next)).toBe(60);

  // In mid-story, only a question that returns to the film lets it end there.
  const scenes = [scene('a', 60, [60], { endingType: 'victory' }), scene('b', 5)];
  expect(longestPath({ scenes, connections: ['a at-60 b'] }, next)).toBe(65);
  const interactions = [choice('q', ['stay', 'on'])];
  expect(longestPath({ scenes, interactions, connections: ['a at-60 q', 'q option-on b'] }, next)).toBe(90);
});

test('a chapter is measured anew when it comes first, where all its entries count', () => {
  const entry = { isEntry: true };
  const [opening, other] = [
    buildChapter({ scenes: [scene('a', 60, [], { ...entry, endingType: 'victory' })] }),
    buildChapter({ scenes: [scene('b', 30, [], entry), scene('c', 500, [], entry)] }),
  ];
  const work = ingestPloqEntries(buildWork({ chapters: [opening, other] }));
  expect(calculateBlueprintDurations(work).maxPathDurationSeconds).toBe(90);
  const turned = { ...work, chapters: work.chapters.toReversed() };
  expect(calculateBlueprintDurations(turned).maxPathDurationSeconds).toBe(500);
});

test('a loop counts each scene once, and later choices are still measured in full', () => {
  expect(longestPath({ scenes: [scene('a', 5), scene('b', 7)], connections: ['a at-5 b', 'b at-7 a'] })).toBe(12);

  // Forty forks in a row, the longer way always second, and a way back from the end to the start.
  const forks = Array.from({ length: 40 }, (_, index) => index);
  const scenes = forks.flatMap((index) => [
    scene(`fork${index}`, 1),
    scene(`quick${index}`, 1),
    scene(`slow${index}`, 2),
  ]);
  const connections = forks.flatMap((index) => [
    `fork${index} at-1 choice${index}`,
    `choice${index} option-quick quick${index}`,
    `choice${index} option-slow slow${index}`,
    `quick${index} at-1 fork${(index + 1) % 40}`,
    `slow${index} at-2 fork${(index + 1) % 40}`,
  ]);
  const interactions = forks.map((index) => choice(`choice${index}`, ['quick', 'slow']));
  expect(longestPath({ scenes, interactions, connections })).toBe(120);
});

test('scenes that all lead to each other, and very long stories, are measured in no time', () => {
  const ids = Array.from({ length: 30 }, (_, index) => index);
  const tangled = ids.map((id) => scene(`s${id}`, 40, ids));
  const connections = ids.flatMap((id) => ids.map((other) => `s${id} at-${other} s${other}`));
  expect(longestPath({ scenes: tangled, connections })).toBeGreaterThan(40);

  const chain = Array.from({ length: 9000 }, (_, index) => scene(`s${index}`, 1));
  const links = chain.slice(1).map((_, index) => `s${index} at-1 s${index + 1}`);
  expect(longestPath({ scenes: chain, connections: links })).toBe(9000);
});

test.each([
  [-5, '0秒', '0s'],
  [59.5, '1分钟', '1m'],
  [90, '1分30秒', '1m 30s'],
  [3600, '1小时', '1h'],
  [3660, '1小时1分', '1h 1m'],
  [3605, '1小时0分5秒', '1h 0m 5s'],
])('%d seconds read %s', (seconds, chinese, english) => {
  expect(formatBlueprintDuration(seconds)).toBe(chinese);
  expect(formatBlueprintDuration(seconds, 'en')).toBe(english);
});
