/*
 * Runs the commands by id through a real registry, with fake handlers and a fake window, and
 * checks what reaches them. The registry is filled once and shared by the tests. The window and
 * the record of mentions are renewed before each test, and the handlers are emptied after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMinimalPloqSnapshot } from '#schema';
import { CommandRegistry } from '#studio/registries/commands.ts';
import { setCanvasCommandHandlers, setResourcePoolCommandHandlers } from '#studio/registries/handlers.ts';
import type { EvalContext } from '#studio/registries/when.ts';
import { openTestWork } from '#studio/state/saving/testWork.ts';
import { registerBuiltinCommands } from './canvas.ts';
import { registerBuiltinOutlineCommands } from './outline.ts';
import { registerBuiltinResourcePoolCommands } from './resourcePool.ts';

const commands = new CommandRegistry();
registerBuiltinCommands(commands);
registerBuiltinResourcePoolCommands(commands);
registerBuiltinOutlineCommands(commands);

/**
 * Records the text of each mention, which the commands send as a window event.
 */
const mentioned = vi.fn<(text: string) => void>();

beforeEach(() => {
  // A bare EventTarget will do, because these tests only need events from the window. A new one
  // for each test keeps old listeners from recording a mention twice.
  const window = new EventTarget();
  window.addEventListener('vts:agent-append-mention', (event) =>
    mentioned((event as CustomEvent<{ text: string }>).detail.text),
  );
  vi.stubGlobal('window', window);
  mentioned.mockClear();
});
afterEach(() => {
  // The handlers outlive a test, and the deletion test starts by running without any, so none may
  // be left over.
  setCanvasCommandHandlers({});
  setResourcePoolCommandHandlers({});
});

test('the assistant is told of nodes by their labels, or by the ids of namesakes, and of nothing when there is nothing', async () => {
  const { chapters, ...work } = createMinimalPloqSnapshot();
  const [chapter] = chapters;
  // Nodes a and b get the same label and are later put into different chapters, which shows that
  // namesakes are looked for in the whole work. Node c has a label of its own.
  const scenes = ['a', 'b'].map((id) => ({ ...chapter!.scenes[0]!, id, label: '桌上的火柴' }));
  const third = { ...scenes[0]!, id: 'c', label: '灯塔' };
  openTestWork({
    ...work,
    chapters: [
      { ...chapter!, scenes: [scenes[0]!, third] },
      { ...chapter!, scenes: [scenes[1]!] },
    ],
  });
  await commands.execute('builtin.canvas.addToChat', { selectedNodeIds: ['a', 'c', 'gone'] });
  await commands.execute('builtin.canvas.addToChat', {});
  await commands.execute('builtin.chapter.addToChat', { chapter: { label: '' } });
  // Three commands lead to one mention: the empty context and the empty chapter label add none.
  // Node a appears by its id because b shares its label, c by its label, and "gone", which isn't
  // in the work, by its id.
  expect(mentioned.mock.calls).toEqual([['@scene/a @scene/灯塔 @scene/gone']]);
});

test.each<[string, EvalContext, [string, unknown] | undefined]>([
  ['several selected nodes', { targetNodeId: 'a', selectedNodeIds: ['a', 'b'] }, ['all', ['a', 'b']]],
  ['the node under the pointer', { targetNodeId: 'a', selectedNodeIds: ['b'] }, ['one', 'a']],
  ['the one selected node', { selectedNodeIds: ['b'] }, ['one', 'b']],
  ['nothing', {}, undefined],
])('delete takes %s', async (_, context, deletion) => {
  // Without a canvas it does nothing, and doesn't fail.
  await commands.execute('builtin.canvas.deleteSelection', context);
  // One spy serves both handlers, and its first argument tells them apart, so a case fails if the
  // right nodes go to the wrong handler.
  const deleted = vi.fn<(how: string, what: unknown) => void>();
  setCanvasCommandHandlers({
    onDeleteNode: (id) => deleted('one', id),
    onDeleteNodes: (ids) => deleted('all', ids),
  });
  await commands.execute('builtin.canvas.deleteSelection', context);
  // Calls are recorded as lists of arguments, so the expected deletion is wrapped once more; no
  // deletion means an empty list.
  expect(deleted.mock.calls).toEqual(deletion ? [deletion] : []);
});

test('the empty space of the asset panel is a place to paste as well', async () => {
  const onPaste = vi.fn<(context: unknown) => void>();
  setResourcePoolCommandHandlers({ onPaste });
  await commands.execute('builtin.resourcePool.paste', {});
  // The context names no node, so the command has to fill in null and depth 0 itself.
  expect(onPaste).toHaveBeenCalledExactlyOnceWith({ node: null, depth: 0 });
});
