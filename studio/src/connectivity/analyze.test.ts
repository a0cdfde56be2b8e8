/*
 * Builds small branching works and checks which connections the analysis colours as unreachable,
 * depending on video lengths, variables, time limits and chapters. Nodes come from the short
 * builders below and connections from lines of text; `work` joins them into a snapshot, and
 * `unreachableEdges` reduces the coloured result to "source target" pairs. The expected lists
 * follow from the starting values in `work`, so changing those shifts many results. The last test
 * instead checks when the colour memo hands out the same map again.
 */
import { expect, test } from 'vitest';
import { ingestPloqEntries, type PloqSnapshot } from '#schema';
import {
  buildChapter,
  buildConnection,
  buildInteraction,
  buildScene,
  buildWork,
} from '#schema/testing/work-builder.ts';
import { atOnce } from '#studio/platform/inPieces.ts';
import { analyzeConnectivity, CONNECTIVITY_UNREACHABLE_COLOR } from './analyze.ts';
import { createColorMemo } from './colorMemo.ts';

type Raw = Record<string, unknown>;

const folder = (name: string, assets: object[] = []) => ({ id: name, name, children: [], assets });
const resources = {
  images: folder('images'),
  videos: folder('videos', [{ id: 'clip', name: 'clip', url: 'https://example.com/clip.mp4' }]),
  audios: folder('audios'),
};

const scene = (id: string, parts: Raw = {}) => buildScene(id, { videoAssetId: 'clip', ...parts });
/**
 * Connections leave a choice at `option-` plus the output's id, or at `timeout`. Its stage
 * declares the variable `draw`, whose value the analysis can't know.
 */
const choice = (id: string, outputs: Raw[], parts: Raw = {}) => {
  const stage = { outputs: outputs.map((output) => ({ name: '', ...output })), localVariables: [{ name: 'draw' }] };
  return buildInteraction(id, { stage, ...parts });
};
const needs = (variableName: string, value: number) => ({
  requiredConditions: [{ variableName, operator: '>=', value }],
});
const adds = (variableName: string, value: number) => ({
  variableEffects: [{ variableName, operator: '+', value }],
});

/** Connections are written as "source handle target". */
function work(...chapters: { scenes: Raw[]; interactions?: Raw[]; connections: string[] }[]): PloqSnapshot {
  // Splits at single blanks, so ids must not contain any. In this work `hp` starts at 1 without a
  // maximum, and `mood` starts at 0 and stops at 3.
  const connect = (line: string) => {
    const [source = '', handle = '', target = ''] = line.split(' ');
    return buildConnection(source, handle, target);
  };
  return ingestPloqEntries(
    buildWork({
      resources,
      variables: {
        importantInfo: [
          { name: 'hp', displayName: 'hp', initialValue: 1 },
          { name: 'mood', displayName: 'mood', initialValue: 0, max: 3 },
          { name: 'never-asked', displayName: '', initialValue: 0 },
        ],
        props: [],
      },
      chapters: chapters.map((chapter) =>
        buildChapter({ ...chapter, connections: chapter.connections.map((line) => connect(line)) }),
      ),
    }),
  );
}

function unreachableEdges(snapshot: PloqSnapshot): string[] {
  const { edgeColors } = analyzeConnectivity(snapshot);
  // An edge id is a JSON array with the source and target at positions 1 and 2. The handle is
  // dropped, so "a late b" is reported as "a b".
  return [...edgeColors]
    .filter(([, color]) => color === CONNECTIVITY_UNREACHABLE_COLOR)
    .map(([id]) => (JSON.parse(id) as string[]).slice(1, 3).join(' '));
}

const exit = (id: string, timestamp: number) => ({ id, timestamp, label: '' });

test('a scene is left at the first connected handle that its video reaches', () => {
  // `idle` comes first but has no connection, so the video plays on to `early` at 4. That leads to
  // `c`, the first of its two connections; `late` at 8 comes after the scene has been left, and 11
  // lies past the video's end.
  const handles = [exit('late', 8), exit('early', 4), exit('beyond', 11), exit('idle', 1)];
  const snapshot = work({
    scenes: [scene('a', { handles }), ...['b', 'c', 'd', 'e'].map((id) => scene(id))],
    connections: ['a late b', 'a early c', 'a early d', 'a beyond e'],
  });
  expect(unreachableEdges(snapshot)).toEqual(['a b', 'a d', 'a e']);
});

test('a choice changes the story, and without a connection the scene goes on after it', () => {
  const snapshot = work({
    scenes: [scene('a', { handles: [exit('first', 2), exit('second', 6)] }), ...['b', 'c', 'd'].map((id) => scene(id))],
    interactions: [
      choice('rest', [{ id: 'heal', ...adds('hp', 4), ...needs('draw', 9) }]),
      choice('door', [
        { id: 'strong', ...needs('hp', 5) },
        { id: 'giant', ...needs('hp', 6) },
      ]),
    ],
    connections: ['a first rest', 'a second door', 'door option-strong b', 'door option-giant c', 'door timeout d'],
  });
  // `heal` may open, as `draw` can hold anything, and raises `hp` from 1 to 5. `rest` has no way
  // on, so the scene continues to `door` at 6, where 5 is enough for `strong` but not for `giant`.
  // With an option open, the timeout isn't taken.
  expect(unreachableEdges(snapshot)).toEqual(['door c', 'door d']);
});

test('variables stay within their bounds, and those of the stage may hold anything', () => {
  const door = choice('door', [
    { id: 'again', ...adds('mood', 1) },
    { id: 'glad', ...needs('mood', 3) },
    { id: 'mad', ...needs('mood', 4) },
    { id: 'drawn', ...needs('local:draw', 9) },
  ]);
  const snapshot = work({
    scenes: ['a', 'b', 'c', 'd'].map((id) => scene(id)),
    interactions: [door],
    connections: [
      'a a-end door',
      'door option-again a',
      'door option-glad b',
      'door option-mad c',
      'door option-drawn d',
    ],
  });
  // Each round through `again` adds 1 to `mood`, up to its maximum of 3. That opens `glad`, while
  // `mad` would need 4. `drawn` counts as reachable because the stage may set its variable to 9.
  expect(unreachableEdges(snapshot)).toEqual(['door c']);
});

test('a choice in which a player is stuck is a dead end, unless others can leave it', () => {
  const door = choice('door', [{ id: 'out', ...needs('hp', 2) }]);
  const fork = choice('fork', [{ id: 'weak' }, { id: 'strong', ...adds('hp', 1) }]);
  const connections = ['a a-end fork', 'fork option-weak door', 'door option-out b'];
  const stuck = work({ scenes: [scene('a'), scene('b')], interactions: [fork, door], connections });
  // `weak` leaves `hp` at 1, but `door` opens only at 2. The edge into `door` is coloured too,
  // although a player can get there, because nobody gets out again.
  expect(unreachableEdges(stuck)).toEqual(['fork door', 'door b']);
  expect(analyzeConnectivity(stuck)).toMatchObject({
    blockedInteractionKeys: ['0\0door'],
    unreachableNodeKeys: ['0\0b'],
    incomplete: false,
  });
  const passable = work({
    scenes: [scene('a'), scene('b')],
    interactions: [fork, door],
    connections: [...connections, 'fork option-strong door'],
  });
  // `strong` brings `hp` to 2, so some players pass `door`. That is enough to clear both edges
  // from `fork` to it, the one from `weak` included.
  expect(unreachableEdges(passable)).toEqual([]);
});

test.each<[string, number, string[], string[], string?]>([
  ['waits for ever', -1, [], ['a door', 'a b', 'door c']],
  ['has a time limit', 5, [], ['door c']],
  ['has a time limit, and opens its exit on the stage', 5, [], [], 'local:draw'],
  ['decides by itself', 0, [], ['door c']],
  ['decides by itself, with a way on for this case', 0, ['door timeout d'], ['a b', 'door c']],
])(
  'without an open exit, a choice that %s leads on as it plays',
  (_, timeoutSeconds, more, unreachable, name = 'hp') => {
    // `hp` is 1, so `out` stays closed unless it asks for the stage's variable. Waiting for ever,
    // the player never gets back to the video and its exit to `b`. When the time is up, or the
    // choice decides by itself, the video plays on to `b`, except where `timeout` has its own
    // connection: then the story goes to `d` instead.
    const snapshot = work({
      scenes: [scene('a', { handles: [exit('mid', 2), exit('end', 10)] }), ...['b', 'c', 'd'].map((id) => scene(id))],
      interactions: [choice('door', [{ id: 'out', ...needs(name, 2) }], { timeoutSeconds })],
      connections: ['a mid door', 'a end b', 'door option-out c', ...more],
    });
    expect(unreachableEdges(snapshot)).toEqual(unreachable);
  },
);

test.each(['search', 'a'])('a choice that leads back to "%s" and counts opens its exits bit by bit', (back) => {
  const search = choice('search', [
    { id: 'look', variableEffects: [...adds('hp', 1).variableEffects, ...adds('never-asked', 1).variableEffects] },
    { id: 'found', ...needs('hp', 4) },
  ]);
  const connections = ['a a-end search', `search option-look ${back}`, 'search option-found b', 'lost lost-end b'];
  const snapshot = work({ scenes: ['a', 'b', 'lost'].map((id) => scene(id)), interactions: [search], connections });
  // Three looks raise `hp` from 1 to 4 and open `found`. `lost` has no way in, and its edge is
  // reported only if the exploration came to an end, although both counters could grow for ever.
  expect(unreachableEdges(snapshot)).toEqual(['lost b']);
});

test('time that runs out leads on; choices in a ring end', () => {
  const ring = (timeoutSeconds: number) =>
    work({
      scenes: [scene('a'), scene('b')],
      interactions: [choice('x', [{ id: 'go' }], { timeoutSeconds }), choice('y', [{ id: 'back' }])],
      connections: ['a a-end x', 'x option-go y', 'y option-back x', 'x timeout b'],
    });
  expect(unreachableEdges(ring(5))).toEqual([]);
  // `go` is open from the start, so a choice that decides by itself takes it and never times out.
  // With a limit of 5, a player can let the time pass and reach `b`.
  expect(unreachableEdges(ring(0))).toEqual(['x b']);
});

test('a victory opens the next chapter; only a scene whose video is lost ends the way', () => {
  const chapters = (endingType: string, videoAssetId = 'clip') => {
    const next = { scenes: [scene('b'), scene('c')], connections: ['b b-end c'] };
    return work({ scenes: [scene('a', { endingType, videoAssetId })], connections: [] }, next);
  };
  // The chapters share no connection; `b` is reached only when the ending of `a` opens the second
  // one.
  expect(unreachableEdges(chapters('victory'))).toEqual([]);
  expect(unreachableEdges(chapters('failure'))).toEqual(['b c']);
  expect(unreachableEdges(chapters('victory', 'gone'))).toEqual(['b c']);

  // Written before it is filmed: the opening scene of a new work has no length of its own, and its exit stands at 0.
  const unfilmed = { videoAssetId: '', totalDuration: 0, handles: [exit('end', 0), exit('beyond', 6)] };
  const story = ['a end b', 'a beyond c', 'b b-end c'];
  const draft = work({
    scenes: [scene('a', unfilmed), scene('b', { videoAssetId: '' }), scene('c')],
    connections: story,
  });
  // At length 0 the exit at 0 is still reached, but not the one at 6. `c` can be reached through
  // `b`, so only the direct edge is coloured.
  expect(unreachableEdges(draft)).toEqual(['a c']);
});

test('nothing is called unreachable before all is explored', () => {
  const counting = work({
    scenes: [scene('a'), scene('b'), scene('c')],
    interactions: [
      choice('x', [
        { id: 'again', ...adds('hp', 1) },
        { id: 'pay', ...adds('hp', -1), ...needs('hp', 2) },
      ]),
    ],
    connections: ['a a-end x', 'x option-again a', 'b b-end c'],
  });
  // `again` and `pay` move `hp` up and down without a maximum, so the exploration stops
  // unfinished. The node list still names what wasn't reached, but no edge may be coloured on that
  // basis.
  expect(analyzeConnectivity(counting)).toMatchObject({ incomplete: true, unreachableNodeKeys: ['0\0b', '0\0c'] });
  expect(unreachableEdges(counting)).toEqual([]);
});

test('while no colour differs, the canvas gets the same map', () => {
  const snapshot = work({ scenes: [scene('a'), scene('b')], connections: ['a a-end b'] });
  const editScene = (parts: Raw): PloqSnapshot => {
    const chapter = snapshot.chapters[0]!;
    const scenes = chapter.scenes.map((node) => ({ ...node, ...parts }));
    return { ...snapshot, chapters: [{ ...chapter, scenes }] };
  };
  const memo = createColorMemo();
  const colorsOf = (work: PloqSnapshot | null, version: number) => atOnce(memo(work, version));
  const colors = colorsOf(snapshot, 0);
  // `toBe` asks for the very same map after a change of position or label. The memo keeps state
  // between these calls, so their order matters.
  expect(colorsOf(editScene({ canvasPosition: { x: 1, y: 2 }, label: 'new' }), 0)).toBe(colors);
  expect(colorsOf(editScene({ totalDuration: 3 }), 0)).not.toEqual(colors);
  // A new version has to yield equal colours, though not necessarily the same map.
  expect(colorsOf(snapshot, 1)).toEqual(colors);
  expect(colorsOf(null, 1)).toBeUndefined();
});
