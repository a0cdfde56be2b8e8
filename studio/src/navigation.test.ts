/*
 * Runs the navigation rules without React, against a plain state object that a proxy presents as
 * the workbench. Setters write into that object, and the tests then compare its fields. A forced
 * tab is only recorded there, so a test that needs the tab to change calls
 * `handleViewportTabChange` itself. The last test checks how preset files are recognised by path.
 */
import { beforeEach, expect, test } from 'vitest';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { createNavigation } from './navigation.ts';
import { findPreset } from './preview.ts';

/**
 * Taken from the parameter of `createNavigation`, since the module doesn't export its own `View`.
 */
type View = ReturnType<Parameters<typeof createNavigation>[0]>;

const work = createMinimalPloqSnapshot({ title: '雨夜' });
const [chapter] = work.chapters as [PloqSnapshot['chapters'][number]];
const scene = { ...chapter.scenes[0]!, id: 's3', endingType: 'victory' } as (typeof chapter.scenes)[number];
/**
 * The second chapter holds only the scene `s3`, so finding that id must lead to chapter index 1
 * while index 0 is selected.
 */
const snapshot = { ...work, chapters: [chapter, { ...chapter, title: '第二章', scenes: [scene], interactions: [] }] };

/** Setters write straight into the fields that they name. */
const start = () => ({
  snapshotRef: { current: snapshot },
  selectedChapterIndex: 0,
  selectedNode: null as View['selectedNode'],
  viewportTab: 'blueprint' as View['viewportTab'],
  stageContext: null as View['stageContext'],
  focusMode: true,
  consoleVisibleBeforeFocusRef: { current: true as boolean | null },
  forceViewportTab: null,
  forceLeftTab: null,
  forcePaneTab: null,
  forceThemesNodeType: null,
});
let state: ReturnType<typeof start>;
/**
 * `setStageContext` becomes a write to `stageContext`, and other names read the current field.
 * `handleSelectNode` needs its own case because its name doesn't start with "set".
 */
const view = new Proxy({} as View, {
  get: (_, name: string) => {
    if (name === 'handleSelectNode') return (node: View['selectedNode']) => void (state.selectedNode = node);
    if (!name.startsWith('set')) return state[name as keyof typeof state];
    const field = name.charAt(3).toLowerCase() + name.slice(4);
    return (value: unknown) => void Object.assign(state, { [field]: value });
  },
});
let navigation: ReturnType<typeof createNavigation>;

// A new navigation also restarts the count of focus requests, which is why a test can expect the
// numbers 1 and 2.
beforeEach(() => {
  state = start();
  navigation = createNavigation(() => view);
});

test('the stage of another chapter changes the chapter only when its editor is left', () => {
  // The request names no variant, so the context says "failure" although the scene itself is a
  // victory.
  navigation.openStageEditor({ targetType: 'ending', targetId: 's3', targetLabel: '逃出' });
  expect(state).toMatchObject({
    forceViewportTab: 'stage',
    selectedChapterIndex: 0,
    stageContext: { chapterIndex: 1, chapterTitle: '第二章', endingVariant: 'failure' },
  });
  navigation.handleViewportTabChange('stage');
  navigation.handleViewportTabChange('preview');
  expect(state).toMatchObject({ viewportTab: 'preview', stageContext: null, selectedChapterIndex: 1 });

  // A default ending belongs to no chapter and has index -1, so leaving it keeps chapter 1
  // selected.
  navigation.openStageEditor({ targetType: 'ending-default', targetId: 'victory' });
  navigation.handleViewportTabChange('stage');
  navigation.handleLeftActiveTabChange('builtin.panel.outline');
  expect(state).toMatchObject({ viewportTab: 'blueprint', forceViewportTab: 'blueprint', selectedChapterIndex: 1 });
});

test('each request for an output is a new one; the start screen has its own label', () => {
  // The same output asked for twice gets two numbers; the request without an output gets none.
  const requestIds = ['a', 'a', undefined].map((focusOutputId) => {
    navigation.openStageEditor({ targetType: 'interaction', targetId: 'i1', focusOutputId });
    return state.stageContext?.focusRequestId;
  });
  expect(requestIds).toEqual([1, 2, undefined]);
  navigation.openStageEditor({ targetType: 'loading', targetId: 'x', targetLabel: '加载' });
  expect(state.stageContext).toMatchObject({ targetId: 'loading', targetLabel: '开始画面', chapterTitle: '雨夜' });
});

test('the left sidebar follows the play tab', () => {
  navigation.handleViewportTabChange('play');
  expect(state.forceLeftTab).toBe('builtin.panel.inspector');
  navigation.handleViewportTabChange('blueprint');
  expect(state.forceLeftTab).toBe('builtin.panel.outline');
});

test('a revealed place ends focus mode, and one that needs a node waits for none', () => {
  const place = { id: 'ending', label: '', hint: '', viewportTab: 'stage' as const, requiresSelectedNode: true };
  navigation.revealLocation(place);
  navigation.selectNode({ nodeId: 'gone', chapterIndex: 1 });
  // Both calls return early, so even focus mode is untouched.
  expect(state).toEqual(start());

  navigation.selectNode({ nodeId: 's3', chapterIndex: 1 });
  expect(state).toMatchObject({ focusMode: false, selectedChapterIndex: 1, selectedNode: { kind: 'scene' } });
  // With `s3` now selected, the same place opens, and the variant comes from the node's
  // `endingType`.
  navigation.revealLocation(place);
  expect(state.stageContext).toMatchObject({ targetType: 'ending', endingVariant: 'victory' });
});

test('preset files open as stages', () => {
  // Backslashes become slashes, and the doubled separator between folder and file becomes one.
  expect(findPreset('C:\\films\\rain\\', '\\presets\\胜利.ending-preset.json')).toMatchObject({
    targetId: 'C:/films/rain/presets/胜利.ending-preset.json',
    targetLabel: '胜利',
    presetKind: 'ending',
  });
  // Nothing stands before the suffix, so there is no preset name.
  expect(findPreset('/rain', 'ending-preset.json')).toBeNull();
});
