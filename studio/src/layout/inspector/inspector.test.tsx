/*
 * Checks how edits in the inspector become patches. Two tests call the path helpers directly; the
 * others render the schema renderer in a browser, work its fields as an author would, and compare
 * what the update callback received. Some keep the record in state, so that a patch comes back as
 * new data, while others leave the data as it was and so show what the renderer itself remembers.
 * The lists of calls are compared whole, so a superfluous write fails a test as much as a missing
 * one.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { changedFields, changesFor, setValueByPath } from '#studio/components/inspector/paths.ts';
import type { ComponentSchema, PropertyControlSchema } from '#studio/components/inspector/schema.ts';
import { InspectorSchemaRenderer } from './InspectorSchemaRenderer.tsx';

type Fields = Record<string, unknown>;

/**
 * The extra fields are spread last, so a test can turn the section into an inheritable one or
 * replace its title.
 */
const section = (properties: PropertyControlSchema[], more: Partial<ComponentSchema> = {}): ComponentSchema[] => [
  { id: 'section', title: '场景', properties, ...more },
];

/** Shows one property over a record that keeps what is written. */
async function renderProperty(property: Partial<PropertyControlSchema>, stored?: unknown) {
  const written = vi.fn<(value: unknown) => void>();
  // A test may override the label and type, but the key has to stay 'value', because the owner
  // below reads the written value from that field.
  const schema = { key: 'value', label: '设置', type: 'text', ...property } satisfies PropertyControlSchema;
  function Owner() {
    // Without a stored value the record lacks the field altogether instead of holding undefined.
    const [data, setData] = useState<Fields>(stored === undefined ? {} : { value: stored });
    const update = (fields: Fields) => {
      written(fields.value);
      setData((current) => ({ ...current, ...fields }));
    };
    return <InspectorSchemaRenderer components={section([schema])} data={data} onUpdateNode={update} />;
  }
  const screen = await render(<Owner />);
  // The writes are a function, so that a test reads the calls made up to that moment and not those
  // made when the property was rendered.
  return { screen, writes: () => written.mock.calls.map(([value]) => value) };
}

test('a path is written without touching the record, through objects but never into a list', () => {
  const record = { a: { b: { d: 1 } }, list: [1] };
  expect(setValueByPath(record, 'a.b.c', 5)).toEqual({ a: { b: { d: 1, c: 5 } }, list: [1] });
  // A list on the way is replaced by a new object, and so is the number 3 in the next case,
  // because neither can take a named field.
  expect(setValueByPath(record, 'list.x', 5)).toEqual({ ...record, list: { x: 5 } });
  expect(setValueByPath({ a: 3 }, 'a.b.c', 5)).toEqual({ a: { b: { c: 5 } } });
  expect(record).toEqual({ a: { b: { d: 1 } }, list: [1] });
});

test('an edit joins what others changed since its record was drawn, inside a field too', () => {
  const given = { fx: { enter: 'fade', exit: 'flash', hit: 'shake' }, list: [1], name: '雨' };
  const latest = { fx: { enter: 'fade', exit: 'none', hit: 'shake', idle: 'grain' }, list: [1, 2], name: '雪' };
  const edited = { ...given, fx: { enter: 'shake', exit: 'flash' }, list: [3] };
  // Inside fx, enter was edited and wins with 'shake'; exit was left alone, so the latest 'none'
  // stays; hit was removed by the edit; idle was added by others and is kept. The list is taken
  // whole as [3] and not joined with [1, 2]. The name wasn't edited, so it is absent and the
  // latest one stands.
  expect(changesFor(latest, given, edited)).toEqual({ fx: { enter: 'shake', exit: 'none', idle: 'grain' }, list: [3] });
  expect(changesFor({}, given, { ...given, fx: undefined })).toEqual({ fx: undefined });
});

test('what is typed goes to its own node, as the one field that changed', async () => {
  const stored = vi.fn<(nodeId: string, fields: Fields) => void>();
  const node = (id: string, name: string) => {
    // No control edits coverUrl, so it must not turn up in the patches expected at the end.
    const data = { name, repeat: 1, coverUrl: 'https://signed' };
    return (
      <InspectorSchemaRenderer
        components={section([
          { key: 'name', label: '名称', type: 'text' },
          { key: 'repeat', label: '次数', type: 'number' },
        ])}
        data={data}
        nodeId={id}
        onUpdateNode={(fields) => stored(id, changedFields(data, fields))}
      />
    );
  };
  const screen = await render(node('rain', '雨夜'));
  await screen.getByRole('textbox').fill('雨夜的抉择');
  await screen.getByRole('spinbutton').fill('3');
  // The panel changes to another node right after the number was typed, without Enter. The 3 must
  // still be written to 'rain', and the field must then show the 1 of 'sea'.
  await screen.rerender(node('sea', '海'));
  await expect.element(screen.getByRole('textbox')).toHaveValue('海');
  await expect.element(screen.getByRole('spinbutton')).toHaveValue(1);
  // Polls because the writes may arrive later than the typing.
  await expect
    .poll(() => stored.mock.calls)
    .toEqual([
      ['rain', { name: '雨夜的抉择' }],
      ['rain', { repeat: 3 }],
    ]);
});

test('values inside one field that are written at once keep each other', async () => {
  const update = vi.fn<(fields: Fields) => void>();
  const screen = await render(
    <InspectorSchemaRenderer
      components={section([
        { key: 'look.text', label: '文字', type: 'text' },
        { key: 'look.bold', label: '加粗', type: 'toggle' },
      ])}
      data={{}}
      onUpdateNode={update}
    />,
  );
  await screen.getByRole('textbox').fill('雨夜');
  await screen.getByRole('switch').click();
  // The data stays empty, since the mock stores nothing. The second patch can therefore contain
  // the text only if the renderer remembers its own first write; otherwise the toggle would
  // overwrite the whole look field.
  expect(update.mock.calls).toEqual([[{ look: { text: '雨夜' } }], [{ look: { text: '雨夜', bold: true } }]]);
});

test('panels stand in their order, and a length is stored under both of its names', async () => {
  const update = vi.fn<(fields: Fields) => void>();
  const components: ComponentSchema[] = [
    { id: 'c', title: '丙', order: 2, properties: [] },
    { id: 'b', title: '乙', properties: [{ key: 'totalDuration', label: '时长', type: 'number' }] },
    { id: 'hidden', title: '无', visibleIf: () => false, properties: [] },
    { id: 'a', title: ({ data }) => `甲${String(data.duration)}`, order: -1, properties: [] },
  ];
  const screen = await render(
    <InspectorSchemaRenderer components={components} data={{ duration: 8 }} onUpdateNode={update} />,
  );
  // The panel with order -1 comes first, the one without an order stands between it and the one
  // with 2, and the hidden panel leaves no text. The first title is computed from the data, hence
  // the 8.
  expect(screen.container.textContent).toBe('甲8乙时长丙');
  const box = screen.getByRole('spinbutton');
  // The property is called totalDuration, but the record has only duration, so the 8 must have
  // been read through the other name.
  await expect.element(box).toHaveValue(8);
  await box.fill('12');
  await userEvent.keyboard('{Enter}');
  expect(update.mock.calls).toEqual([[{ duration: 12, totalDuration: 12 }]]);
});

test('an inherited section shows the parent greyed out, until the author takes a copy and gives it back', async () => {
  const parent = { width: 60, color: '#fff' };
  const components = section([{ key: 'width', label: '宽度', type: 'number' }], {
    type: 'inheritable_section',
    inheritance: { inheritKey: 'inheritTheme', sourceLabel: '全局主题', getParentValue: () => parent },
  });
  const update = vi.fn<(fields: Fields) => void>();
  function Owner() {
    const [data, setData] = useState<Fields>({ width: '' });
    const merge = (fields: Fields) => {
      update(fields);
      setData((current) => ({ ...current, ...fields }));
    };
    return <InspectorSchemaRenderer components={components} data={data} onUpdateNode={merge} />;
  }
  const screen = await render(<Owner />);
  const width = screen.getByRole('spinbutton');
  await expect.element(width).toHaveValue(60);
  await expect.element(width).toBeDisabled();
  await expect.element(screen.getByText('继承自全局主题')).toBeVisible();
  await screen.getByRole('button', { name: '改为独享' }).click();
  await expect.element(width).toBeEnabled();
  await screen.getByRole('button', { name: '恢复继承' }).click();
  await expect.element(width).toBeDisabled();
  // Taking a copy writes the flag together with every value of the parent, including the colour
  // that has no control here. Giving it back writes only the flag, so the copied values stay in
  // the record.
  expect(update.mock.calls).toEqual([[{ inheritTheme: false, ...parent }], [{ inheritTheme: true }]]);
});

test('a number is taken when its field is left: within its limits, and only when it is another', async () => {
  const { screen, writes } = await renderProperty({ type: 'number', min: 0, max: 10 }, 4);
  const box = screen.getByRole('spinbutton');
  // Only the first entry changes the record: 15 is cut to the maximum of 10. The other two leave
  // 10 in place, which is why a single write is expected.
  for (const typed of ['15', '', '10']) {
    await box.fill(typed);
    await userEvent.keyboard('{Enter}');
    await expect.element(box).toHaveValue(10);
  }
  expect(writes()).toEqual([10]);
});

test('an interaction that waits again waits as long as before', async () => {
  const { screen, writes } = await renderProperty({ type: 'timeout' }, 25);
  const seconds = screen.getByRole('spinbutton');
  await expect.element(seconds).toHaveValue(25);
  await screen.getByRole('button', { name: '自动分流' }).click();
  await expect.element(seconds).not.toBeInTheDocument();
  // The record holds 0 by now, so the 25 that comes back has to be remembered by the control.
  await screen.getByRole('button', { name: '倒计时' }).click();
  // Without an exact match the name would also fit longer ones that contain it, such as 15秒.
  await screen.getByRole('button', { name: '5秒', exact: true }).click();
  await seconds.fill('200');
  await userEvent.keyboard('{Enter}');
  await screen.getByRole('button', { name: '不限时' }).click();
  // In order: the automatic choice writes 0, the countdown returns to 25, the preset gives 5, the
  // typed 200 is cut to 120, and no limit is stored as -1.
  expect(writes()).toEqual([0, 25, 5, 120, -1]);
});

test('a select finds its option by text and stores the value as declared', async () => {
  const options = [
    { label: '一次', value: 1, description: '只播放一次' },
    { label: '两次', value: 2 },
  ];
  // The stored '2' is text while the option's value is the number 2. The option is found all the
  // same, and the later pick is written as the number 1.
  const { screen, writes } = await renderProperty({ type: 'select', options, help: '播放次数' }, '2');
  const trigger = screen.getByRole('button', { name: '设置' });
  await expect.element(trigger).toHaveTextContent('两次');
  await expect.element(screen.getByText('播放次数')).toBeVisible();
  await trigger.click();
  await page.getByRole('menuitemradio', { name: '一次' }).click();
  await expect.element(screen.getByText('只播放一次')).toBeVisible();
  expect(writes()).toEqual([1]);
});
