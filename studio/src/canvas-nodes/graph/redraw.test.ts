/*
 * Checks which cards an edit causes to be drawn again. Each case changes a deep copy of one small
 * story, builds the graph before and after, and lists the nodes whose props storyNodePropsEqual
 * finds different.
 */
import { expect, test } from 'vitest';
import type { PloqSnapshot } from '#schema';
import { buildGraph } from './model.ts';
import { storyNodePropsEqual } from './redraw.ts';
import { choice, scene, story } from '#studio/state/edits/testStory.ts';

const work = story({
  scenes: [scene('scene', [4, 10])],
  interactions: [choice('choice', ['left', 'right'])],
  connections: ['scene at-10 choice'],
});

/**
 * Returns unknown so that an assignment, a reverse or a push can serve as a one-line edit.
 */
type Edit = (draft: PloqSnapshot) => unknown;

/** The nodes whose cards an edit draws again. */
function redrawn(edit: Edit): string[] {
  // The clone gives new objects throughout, so equal cards have to be recognised by their contents
  // and not by identity.
  const draft = structuredClone(work);
  edit(draft);
  const before = buildGraph(work, null).nodes;
  // Selects the scene in the second graph only, so the cases that expect no redraw of it also show
  // that selection doesn't count.
  const after = buildGraph(draft, 'scene').nodes;
  // Pairs nodes by index, which holds as long as no edit adds, removes or reorders nodes.
  return before.filter((node, index) => !storyNodePropsEqual(node, after[index]!)).map(({ id }) => id);
}

const sceneOf = ({ chapters }: PloqSnapshot) => chapters[0]!.scenes[0]!;
const choiceOf = ({ chapters }: PloqSnapshot) => chapters[0]!.interactions[0]!;
const needs = (value: string | number) => [{ variableName: 'hp', operator: '==' as const, value }];

test.each<[string, Edit, string[]]>([
  ['nothing', () => undefined, []],
  ['a position', (draft) => (sceneOf(draft).canvasPosition = { x: 1, y: 1 }), []],
  ['a loop', (draft) => (sceneOf(draft).handles[0]!.loopDuration = 1), []],
  ['the name of an exit', (draft) => (sceneOf(draft).handles[0]!.label = 'x'), ['scene']],
  ['the order of exits', (draft) => sceneOf(draft).handles.reverse(), ['scene']],
  ['a connection', (draft) => (draft.chapters[0]!.connections = []), ['scene']],
  ['a sticker', (draft) => (choiceOf(draft).stage!.entities[0]!.transform.x = 0.5), []],
  ['a branch', (draft) => (choiceOf(draft).stage!.outputs[1]!.name = 'x'), ['choice']],
  ['a condition', (draft) => (choiceOf(draft).stage!.outputs[0]!.requiredConditions = needs(3)), ['choice']],
  ['music', (draft) => (choiceOf(draft).bgm.loop = false), ['choice']],
  ['a prop', (draft) => draft.variables.props.push({ id: 'key', name: '钥匙' } as never), ['choice']],
])('after an edit of %s', (_, edit, expected) => {
  expect(redrawn(edit)).toEqual(expected);
});
