/*
 * Tests the host controls and actions, mostly by rendering a whole inspector panel in the browser.
 * renderPanel returns the screen, a mock that records updates, and show, which renders the same
 * panel with other data. The mock doesn't feed updates back, so a test that needs a changed record
 * has to call show. deferred holds an action open until the test settles it.
 */
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page } from 'vitest/browser';
import type { InspectorActionSchema, PropertyControlSchema } from '#studio/components/inspector/schema.ts';
import { registerHostInspectorAction, runHostInspectorAction } from '#studio/registries/host-inspector/registry.ts';
import { InspectorSchemaRenderer } from '../InspectorSchemaRenderer.tsx';
import { registerBuiltinHostInspectors } from './builtin.tsx';
import { readHudButtonStyle } from './hudButtonStyle.ts';

// Runs once before the tests, as the registry is shared by the whole file; without it the built-in
// ids would draw the note for unknown controls.
registerBuiltinHostInspectors();

interface Panel {
  hostNodeData?: Record<string, unknown>;
  properties?: PropertyControlSchema[];
  actions?: InspectorActionSchema[];
  data?: Record<string, unknown>;
  hostCapabilities?: string[];
}

function deferred<Value>() {
  // A promise runs its executor at once, so this is set by the time deferred returns; the ! tells
  // TypeScript so.
  let resolve!: (value: Value) => void;
  const promise = new Promise<Value>((settle) => (resolve = settle));
  return { promise, resolve };
}

async function renderPanel({ properties = [], actions, ...rest }: Panel) {
  const update = vi.fn<(fields: Record<string, unknown>) => void>();
  // rest still holds the first data, so the data prop must come after the spread to win when show
  // passes new data.
  const panel = (data: Record<string, unknown> = {}) => (
    <InspectorSchemaRenderer
      components={[{ id: 'panel', type: 'flat', properties, actions }]}
      onUpdateNode={update}
      {...rest}
      data={data}
    />
  );
  const screen = await render(panel(rest.data));
  return { screen, update, show: (data: Record<string, unknown>) => screen.rerender(panel(data)) };
}

test('a control that is unknown or not granted says so', async () => {
  const { screen } = await renderPanel({
    properties: [
      { key: 'a', label: '甲', type: 'host', host: { id: 'nobody' } },
      { key: 'b', label: '乙', type: 'host' },
    ],
  });
  // The notes follow the order of the properties: first an id that nobody registered, then a
  // control with no id.
  const notes = screen.getByRole('note');
  await expect.element(notes.nth(0)).toHaveTextContent('甲：未知控件：nobody');
  await expect.element(notes.nth(1)).toHaveTextContent('乙：未知控件：(未声明 host.id)');
});

test('actions need what they declare, and only one of a row runs at a time', async () => {
  // Grants intent.remote while the probe asks for intent.text, so the call is rejected with the
  // name of what it lacks.
  const args = { options: [], hints: {}, capabilities: ['intent.remote'] };
  await expect(runHostInspectorAction('intent.probe', args)).rejects.toThrow(
    'HOST_ACTION_CAPABILITY_DENIED: intent.probe 需要 intent.text',
  );
  const slow = deferred<void>();
  const { screen } = await renderPanel({
    hostCapabilities: ['intent.text'],
    actions: [
      { id: 'slow', label: '生成', run: () => slow.promise },
      { id: 'other', label: '其他', run: () => undefined },
      { id: 'expand', label: '扩充', host: { id: 'intent.expandUtterances' } },
    ],
  });
  const other = screen.getByRole('button', { name: '其他' });
  // The panel grants only intent.text, and expanding needs intent.remote, so this button is
  // disabled before anything runs.
  await expect.element(screen.getByRole('button', { name: '扩充' })).toBeDisabled();
  await screen.getByRole('button', { name: '生成' }).click();
  await expect.element(other).toBeDisabled();
  // Settling the promise lets start clear the running id, which enables the other button again.
  slow.resolve();
  await expect.element(other).toBeEnabled();
});

test('what an action found joins what the author has written meanwhile', async () => {
  const found = deferred<unknown>();
  registerHostInspectorAction({ id: 'test.find', title: '', run: () => found.promise });
  const { screen, update, show } = await renderPanel({
    data: { optionIntents: {} },
    actions: [{ id: 'find', label: '生成', host: { id: 'test.find' } }],
  });
  await screen.getByRole('button', { name: '生成' }).click();
  // The action is still pending here, so the record changes between the click and the result.
  await show({ optionIntents: { a: { utterances: ['绕'] } } });
  found.resolve({ expansions: { a: ['走'] } });
  // Polls, since the result is written only after the promise has settled. Merging into the record
  // of the click would lose 绕.
  await expect.poll(() => update.mock.calls).toEqual([[{ optionIntents: { a: { utterances: ['绕', '走'] } } }]]);
});

test('the trial of answers names branches whose buttons were deleted', async () => {
  // Two outputs but no entities, so neither branch has a button that leads to it.
  const stage = {
    outputs: [
      { id: 'sea', name: '海' },
      { id: 'moon', name: '月' },
    ],
    entities: [],
  };
  const { screen } = await renderPanel({
    hostNodeData: { id: 'riddle', stage },
    properties: [{ key: 'trial', type: 'host', host: { id: 'intent-trial' } }],
  });
  await screen.getByRole('textbox', { name: '测试语句' }).fill('海');
  await screen.getByRole('button', { name: '试试' }).click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('没有按钮，任何回答都不会命中：海、月');
});

test('a button’s style is read within what its view allows', () => {
  // texture isn't allowed and gives way to icon, 7.6 becomes 3, and the blank color and the field
  // extra are dropped. toEqual treats an undefined field like an absent one.
  expect(readHudButtonStyle({ mode: 'texture', span: 7.6, color: '  ', extra: 1 }, ['icon', 'custom'])).toEqual({
    mode: 'icon',
    span: 3,
  });
});

test('icons are found by name, picked and cleared', async () => {
  const { screen, update, show } = await renderPanel({
    properties: [{ key: 'icon', label: '图标', type: 'host', host: { id: 'icon-picker' } }],
  });
  await screen.getByRole('button', { name: '选择图标' }).click();
  // The capitals show that the search ignores case, since the icon is named mulu.
  await page.getByRole('textbox').fill('MULU');
  await page.getByRole('button', { name: 'mulu' }).click();
  expect(update).toHaveBeenLastCalledWith({ icon: 'mulu' });
  // Hands the picked icon back in, as the mock has only recorded it; the picker then has something
  // to clear.
  await show({ icon: 'mulu' });
  await screen.getByRole('button', { name: '选择图标' }).click();
  await page.getByRole('button', { name: '清除图标' }).click();
  // Clearing stores an empty text and keeps the key in the update.
  expect(update).toHaveBeenLastCalledWith({ icon: '' });
});
