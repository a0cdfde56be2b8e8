/*
 * Mounts the inspector's controls in a browser page with sample data and takes screenshots of them
 * at rest and with menus open. The sample schemas are built by functions, so that one definition
 * can be drawn in two states side by side. The expectations between the pictures wait until a
 * menu, a result or a focused field is there, since a screenshot taken straight after a click
 * could miss it. The built-in host controls are registered while the module loads, before a test
 * asks for them by id.
 */
import { Film, Music } from 'lucide-react';
import { useState } from 'react';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { createStageBranch } from '#schema';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import type { ComponentSchema } from '#studio/components/inspector/schema.ts';
import { registerBuiltinHostInspectors } from './host-controls/builtin.tsx';
import { InspectorSchemaRenderer } from './InspectorSchemaRenderer.tsx';
import { AddComponentMenu, MenuRow } from './node-cards/AddComponentMenu.tsx';

// Draws every kind of property in its states, to be looked at: the pictures lie in .cache/kit.

registerBuiltinHostInspectors();

/**
 * Fills the handlers that a schema or control requires where the result of the call doesn't
 * matter.
 */
const nothing = () => undefined;
/**
 * Four levels up from this folder is the directory that holds studio, and the cache folder is
 * found from there.
 */
const picture = (name: string) => page.screenshot({ path: `../../../../.cache/kit/${name}.png` });

// The first test needs this width: its columns take 300 + 260 + 360 = 920 pixels, and two gaps and
// the padding add 64 at Tailwind's default spacing, which makes 984.
beforeAll(() => page.viewport(1000, 760));
// Puts back Vitest's default viewport size.
afterAll(() => page.viewport(414, 896));

/**
 * Each label is its own value, so the sample record can name a transition by the text that is
 * shown.
 */
const transitions = ['淡入淡出', '硬切', '闪白'].map((label) => ({
  label,
  value: label,
  description: `${label}到下一场`,
}));

/**
 * The flag is part of the id, which keeps the two panels apart as fields-false and fields-true.
 * The host property and the play action don't take the flag, so they are given alike in both.
 */
const fields = (disabled: boolean): ComponentSchema => ({
  id: `fields-${disabled}`,
  title: disabled ? '禁用' : '场景',
  help: '这个场景播放什么。',
  onRemove: nothing,
  properties: [
    { key: 'name', label: '名称', type: 'text', disabled },
    { key: 'note', label: '备注', type: 'textarea', placeholder: '只给作者看', disabled },
    { key: 'video', label: '视频', type: 'asset', disabled },
    { key: 'duration', label: '时长', type: 'number', unit: '秒', disabled },
    { key: 'volume', label: '音量', type: 'slider', unit: '%', help: '与背景音乐一起播放时的音量。', disabled },
    { key: 'wait', label: '等待玩家', type: 'timeout', disabled },
    { key: 'loop', label: '循环', type: 'toggle', help: '直到玩家做出选择', disabled },
    { key: 'transition', label: '转场', type: 'select', options: transitions, disabled },
    {
      key: 'align',
      label: '对齐方式很长',
      type: 'segmented',
      options: ['左', '中', '右'].map((value) => ({ label: value, value })),
      disabled,
    },
    { key: 'color', label: '颜色', type: 'color', disabled },
    { key: 'reset', label: '恢复默认', type: 'button', disabled },
    { key: 'unknown', label: '扩展控件', type: 'host', host: { id: 'nobody' } },
  ],
  actions: [
    { id: 'play', label: '试玩', variant: 'primary' },
    { id: 'delete', label: '删除场景', variant: 'danger', disabled },
  ],
});

/**
 * The key serves both as the section's id and as the name of the field that holds the inheritance
 * flag. The sample record has ownTheme set to false and no inheritTheme at all; since only a
 * stored false ends the inheritance, the same section appears once with its own values and once
 * inheriting.
 */
const themed = (inheritKey: string): ComponentSchema => ({
  id: inheritKey,
  type: 'inheritable_section',
  title: '按钮外观',
  inheritance: {
    inheritKey,
    sourceLabel: '全局主题',
    // The sample record has neither width nor tint, so these values can reach the inheriting
    // section only from here.
    getParentValue: () => ({ width: 60, tint: '#d49bf2' }),
    onJumpToSource: nothing,
  },
  properties: [
    { key: 'width', label: '宽度', type: 'slider', unit: '%' },
    { key: 'tint', label: '颜色', type: 'color' },
  ],
});

/**
 * Each panel keeps its own copy of the record and merges patches into it field by field, so an
 * edit in one panel doesn't reach the others.
 */
function Panel({ width, components }: { width: number; components: ComponentSchema[] }) {
  const [data, setData] = useState<Record<string, unknown>>({
    name: '雨夜的抉择',
    video: 'videos/rain.mp4',
    duration: 12.5,
    volume: 46,
    wait: 10,
    loop: true,
    transition: '硬切',
    align: '中',
    color: '#7c8cff',
    ownTheme: false,
  });
  return (
    <div className="self-start overflow-hidden rounded-md bg-panel" style={{ width }}>
      <InspectorSchemaRenderer
        components={components}
        data={data}
        onUpdateNode={(next) => setData((current) => ({ ...current, ...next }))}
      />
    </div>
  );
}

test('every kind of property, at hand, greyed out and inherited', async () => {
  const screen = await render(
    <div className="flex h-full gap-4 overflow-hidden bg-app p-4">
      <Panel width={300} components={[fields(false)]} />
      <Panel width={260} components={[fields(true)]} />
      <div className="flex flex-col gap-4">
        <Panel width={360} components={[themed('inheritTheme'), themed('ownTheme')]} />
        <div className="flex w-[360px] flex-col gap-2 bg-panel p-3">
          <RowSelect
            value="b"
            options={[
              { value: 'a', label: '轻微' },
              { value: 'b', label: '强烈' },
            ]}
            onChange={nothing}
          />
          <RowSelect value="" options={[]} placeholder="选择变量" onChange={nothing} />
          <AddComponentMenu
            triggerLabel="添加组件"
            sections={() => [
              {
                title: '画面',
                content: <MenuRow icon={Film} label="转场效果" badge="已添加" disabled onClick={nothing} />,
              },
              {
                title: '声音',
                content: <MenuRow icon={Music} label="背景音乐" badge="新" badgeTone="ok" onClick={nothing} />,
              },
            ]}
          />
        </div>
      </div>
    </div>,
  );
  await picture('properties');
  // Opens the menu whose sections show a disabled row with a badge and an enabled row with a badge
  // in another tone.
  await screen.getByRole('button', { name: '添加组件' }).click();
  await expect.element(page.getByRole('menuitem', { name: '背景音乐' })).toBeVisible();
  await picture('properties-add');
  await page.getByRole('menuitem', { name: '背景音乐' }).hover();
  // A forced click skips the check that the trigger can receive it, which an open menu may
  // prevent. The menu has to be gone before the next one is opened.
  await screen.getByRole('button', { name: '添加组件' }).click({ force: true });
  await expect.element(page.getByRole('menuitem', { name: '背景音乐' })).not.toBeInTheDocument();
  // Both field panels have this select. The first is the enabled one, because its panel is drawn
  // first.
  await screen.getByRole('button', { name: '转场' }).first().click();
  await expect.element(page.getByRole('menuitemradio', { name: '闪白' })).toBeVisible();
  await picture('properties-select');
});

test('the controls that extensions name by id', async () => {
  // Each id is also used as the property's key below, so the entries of the data object reach the
  // control with the same name.
  const hosts = [
    'option-picker',
    'prop-picker',
    'variable-picker',
    'icon-picker',
    'hud-button-style',
    'option-intents',
    'intent-trial',
  ];
  // A branch consists of an output and a button, and the stage keeps these in two lists. Both are
  // filled from the same array, so they stay in step.
  const branches = ['偷偷绕过去', '走正门'].map((name) => createStageBranch({ outputId: name, name }));
  const stage = { outputs: branches.map(({ output }) => output), entities: branches.map(({ button }) => button) };
  const screen = await render(
    <div className="flex h-full gap-4 overflow-hidden bg-app p-4">
      {[{ mode: 'icon' }, { mode: 'custom', span: 2, color: '#30d158' }].map((look) => (
        <div key={look.mode} className="w-[300px] self-start overflow-hidden rounded-md bg-panel">
          <InspectorSchemaRenderer
            components={[
              { id: 'hosts', title: '扩展', properties: hosts.map((id) => ({ key: id, type: 'host', host: { id } })) },
            ]}
            data={{
              'hud-button-style': look,
              'icon-picker': 'mulu',
              'option-intents': { 走正门: { keywords: ['绕', '背后'] } },
            }}
            hostNodeData={{ id: 'choice', stage }}
            onUpdateNode={nothing}
          />
        </div>
      ))}
    </div>,
  );
  await screen.getByRole('button', { name: '偷偷绕过去' }).first().click();
  // The sentence contains both keywords stored for the second branch, 绕 and 背后. The controls are
  // drawn once for each look, hence the choice of the first match.
  await screen.getByRole('textbox', { name: '测试语句' }).first().fill('从背后绕过去');
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByText('本地精准命中')).toBeVisible();
  await picture('host-controls');
  await screen.getByRole('button', { name: '选择图标' }).first().click();
  // The search field takes the focus when the icon picker has opened, so this also tells that the
  // picture can be taken.
  await expect.element(page.getByPlaceholder('搜索图标名')).toHaveFocus();
  await picture('host-icons');
});
