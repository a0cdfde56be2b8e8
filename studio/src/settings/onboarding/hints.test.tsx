/*
 * Tests the onboarding hints from their definitions to the bubble on the page. The table tests
 * call `offeredBubbles`, `newlyDoneHints` and `placeBubble` directly with small hand-made works
 * and states. The rendered tests put `ScheduledHint` beside fake anchors in a real browser page
 * and read the title of the bubble that appears. The onboarding state and `localStorage` are
 * shared by the tests, so they are cleared after each one.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { loadDictionary } from '#studio/i18n/dictionaries.ts';
import { lookup } from '#studio/i18n/language.tsx';
import { BUILTIN_HINTS } from './hints/builtinHints.ts';
import type { HintContext } from './hints/definition.ts';
import { placeBubble } from './placement.ts';
import { HintRegistry, hintRegistry } from './registry.ts';
import { ScheduledHint } from './ScheduledHint.tsx';
import { newlyDoneHints, offeredBubbles } from './scheduler.ts';
import { createInitialState, loadOnboardingState, type OnboardingState, resetOnboardingState } from './state.ts';

// The mocks go first, so that the reset and the clearing run against the real clock and storage.
afterEach(() => {
  vi.restoreAllMocks();
  resetOnboardingState();
  localStorage.clear();
});

/**
 * Builds a work with exactly one chapter from partial nodes. Typing `own` as `object` lets the
 * tests leave out fields that the schema demands.
 */
function workWith({ interactions = [], ...chapter }: Record<string, object[]>): PloqSnapshot {
  const work = createMinimalPloqSnapshot();
  // `allStickers` calls `Object.values` on `pluginStages`, which throws on undefined, so each
  // interaction gets an empty default that the node may override.
  const own: object = { interactions: interactions.map((node) => ({ pluginStages: {}, ...node })), ...chapter };
  return { ...work, chapters: [{ ...work.chapters[0]!, scenes: [], connections: [], ...own }] };
}

/**
 * The selected scene has a video, which keeps `scene.previz-placeholder` from being offered. That
 * hint came with 1.1.124 and would otherwise be news to the user with baseline 1.1.122 below.
 */
const onCanvas: HintContext = {
  snapshot: workWith({ scenes: [{ id: 's', videoAssetId: 'film', coverAssetId: 'still', videoVolume: 100 }] }),
  selectedNodeId: 's',
  selectedNodeType: 'scene',
  viewportTab: 'blueprint',
};
const idsOf = (hints: { id: string }[]) => hints.map(({ id }) => id);

test('the built-in hints are well formed, and have their texts in both languages', async () => {
  // The counts would differ if the registry dropped a definition or merged two of them.
  expect(hintRegistry.getAll()).toHaveLength(BUILTIN_HINTS.length);
  expect(hintRegistry.validate().errors).toEqual([]);
  const keys = BUILTIN_HINTS.flatMap(({ titleKey, bodyKey }) => [titleKey, bodyKey]);
  const [zh, en] = [await loadDictionary('zh'), await loadDictionary('en')];
  // A key fails if either language lacks it, and also if its text is empty.
  expect(keys.filter((key) => !lookup(zh, key) || !lookup(en, key))).toEqual([]);
  // A valid definition is copied and only its id and version are changed, so the version with two
  // parts is the one thing to complain about.
  const faulty = new HintRegistry([{ ...BUILTIN_HINTS[0]!, id: 'x', introducedIn: '1.1' }]);
  expect(faulty.validate().errors).toEqual(['Hint "x" has invalid introducedIn version: "1.1"']);
});

// Each row gives a user, the baseline version, the records and the expected ids. With baseline
// 1.1.128 only the first-run hint remains, until the finished checklist also unlocks
// `topbar.preview-simulator`. With 1.1.122, later hints count as news and join the list.
test.each<[string, string, OnboardingState['records'], string[]]>([
  ['a newcomer', '1.1.128', {}, ['canvas.drag-branch']],
  ['one who has closed it', '1.1.128', { 'canvas.drag-branch': { status: 'seen', seenCount: 1 } }, []],
  [
    'one who has taken the first steps',
    '1.1.128',
    { 'canvas.first-flow-checklist': { status: 'done', seenCount: 0 } },
    ['topbar.preview-simulator', 'canvas.drag-branch'],
  ],
  [
    'the user of an older studio',
    '1.1.122',
    {},
    [
      'agent.popout-window',
      'agent.chat-search',
      'canvas.drag-branch',
      'sidebar.long-press-speed',
      'stage.interaction-options-sizing',
    ],
  ],
])('the bubbles for %s', (_, baseline, records, expected) => {
  const state = { ...createInitialState(baseline), records };
  // The comparison covers the order too, so a changed priority can break a row even if the same
  // hints are offered.
  expect(idsOf(offeredBubbles(state, onCanvas))).toEqual(expected);
  // An open simulator holds back every bubble, whatever the user's records say.
  expect(offeredBubbles(state, { ...onCanvas, isSimulatorOpen: true })).toEqual([]);
});

const staged = (sticker: object) => ({ entities: [{ name: '', ...sticker }] });
// Each row gives a chapter and the hints that it finishes. '副本一' isn't taken for a copy, since
// only spaces and digits may follow 副本, while '门 副本 2' is. That sticker's free layout finishes
// nothing, because `hasRestyledButton` skips plugin stages. Zero options per row differs from the
// default of 1 and so counts as a choice. A video and an interaction don't finish the checklist
// until a connection leads to the interaction.
test.each<[Record<string, object[]>, string[]]>([
  [{ interactions: [{ stage: staged({ name: '副本一' }) }] }, []],
  [
    { interactions: [{ pluginStages: { game: staged({ name: '门 副本 2', layoutMode: 'free' }) } }] },
    ['stage.sticker-context-tools'],
  ],
  [{ interactions: [{ stage: staged({ styleInherit: false }) }] }, ['stage.sticker-style-layout']],
  [
    { interactions: [{ stage: staged({ polygonConfig: { glowEffect: { enabled: true } } }) }] },
    ['stage.flow-glow-picker'],
  ],
  [{ interactions: [{ layout: { optionsPerRow: 0 } }] }, ['stage.interaction-options-sizing']],
  [
    { scenes: [{ endingStage: { failure: staged({ dataBinding: { sourceType: 'system_text' } }) } }] },
    ['stage.system-text-layout'],
  ],
  [{ scenes: [{ videoAssetId: 'film' }], interactions: [{ id: 'i' }] }, []],
  [
    { scenes: [{ videoAssetId: 'film' }], interactions: [{ id: 'i' }], connections: [{ target: 'i' }] },
    ['canvas.first-flow-checklist'],
  ],
])('%j finishes %j', (chapter, expected) => {
  // Without a selection in the context, these results rest on the work alone.
  expect(idsOf(newlyDoneHints(createInitialState(), { snapshot: workWith(chapter) }))).toEqual(expected);
});

test('dragging out a node finishes the hint on it, although the new node takes the selection', () => {
  // The connection leads to another scene, which `readFirstFlow` doesn't count as a branch, so the
  // checklist stays unfinished.
  const snapshot = workWith({ scenes: [{ id: 's' }, { id: 'new' }], connections: [{ source: 's', target: 'new' }] });
  const done = newlyDoneHints(createInitialState(), { snapshot, selectedNodeId: 'new' });
  expect(idsOf(done)).toEqual(['canvas.drag-branch']);
});

/**
 * The anchors contain text because `findAnchor` skips elements without a visible area.
 */
function Screen({ context, anchors }: { context: HintContext; anchors: string[] }) {
  return (
    <>
      {anchors.map((anchor) => (
        <p key={anchor} data-hint-anchor={anchor}>
          {anchor}
        </p>
      ))}
      <ScheduledHint context={context} userId={undefined} />
    </>
  );
}
/**
 * Undefined when no bubble is on the page.
 */
const shownTitle = () => document.querySelector('.hint-bubble')?.ariaLabel;

test('a bubble waits for its anchor, records nothing by showing, and is followed by a pause', async () => {
  resetOnboardingState();
  const context = { viewportTab: 'starmap' };
  const screen = await render(<Screen context={context} anchors={['viewport-bg-switcher']} />);
  await expect.poll(shownTitle).toBe('皮肤预览视口底色切换');
  const anchors = ['viewport-bg-switcher', 'viewport-reload'];
  // The hint of the new anchor replaces the bubble already shown, which shows that a bubble
  // needn't be closed to give way.
  await screen.rerender(<Screen context={context} anchors={anchors} />);
  await expect.poll(shownTitle).toBe('视口一键重新载入');
  expect(loadOnboardingState().records).toEqual({});

  // Freezes the clock, so that a slow run can't use up the pause before the check below.
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now());
  await screen.getByRole('button', { name: '知道了' }).click();
  // The copy has equal contents but a new identity, so the scheduler receives a fresh context.
  await screen.rerender(<Screen context={{ ...context }} anchors={anchors} />);
  expect(shownTitle()).toBeUndefined();
  expect(loadOnboardingState().records['starchart.viewport.reload']?.status).toBe('done');

  // `Date.now()` still returns the frozen time here, so this moves the clock exactly ten seconds
  // on.
  now.mockReturnValue(Date.now() + 10_000);
  await screen.rerender(<Screen context={{ ...context }} anchors={anchors} />);
  await expect.poll(shownTitle).toBe('皮肤预览视口底色切换');
});

test('two finished hints settle also when the storage is full', async () => {
  // Every write to the storage fails from here on, so the records read at the end can't come from
  // it.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('', 'QuotaExceededError');
  });
  await render(<Screen context={{ customData: { consoleOpened: true, chatSearchUsed: true } }} anchors={[]} />);
  expect(Object.keys(loadOnboardingState().records)).toEqual(['agent.chat-search', 'topbar.console-panel']);
});

// The first row has room: 500 + 20 - 140 = 380 across, and 400 - 100 - 10 = 290 down, with a gap
// of 10. At top 40 there is no room above, so the bubble goes below, at 40 + 20 + 10 = 70. At left
// 950 it flips to the left side, 950 - 10 - 280 = 660, and its top is held at 16 instead of -40.
// At left 100 it flips to the right, at 150.
test.each([
  ['top', 500, 400, { left: 380, top: 290 }],
  ['top', 500, 40, { left: 380, top: 70 }],
  ['right', 950, 0, { left: 660, top: 16 }],
  ['left', 100, 400, { left: 150, top: 360 }],
] as const)(
  'a bubble meant for the %s of (%d, %d) stays in the window and off its anchor',
  (side, left, top, place) => {
    const anchor = { left, top, width: 40, height: 20 };
    expect(placeBubble(anchor, { width: 280, height: 100 }, { width: 1000, height: 800 }, side)).toEqual(place);
  },
);
