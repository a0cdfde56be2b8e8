/*
 * Mounts the studio's widgets in a real browser with made-up content, brings them into states such
 * as focused, opened or hovered, and takes screenshots. Most assertions only wait until something
 * is visible before the picture is taken, so a changed look fails no test; the test that closes a
 * notice is the one that checks behaviour. The `pure` entry of the render library registers no
 * cleanup of its own, so within a test a second render is added to the first. Handlers are empty,
 * which leaves controlled widgets at the values given here.
 */
import { ReactFlow } from '@xyflow/react';
import { Copy, FolderOpen, Info, Trash2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page } from 'vitest/browser';
import { SourceHandle, TargetHandle } from '#studio/canvas-nodes/ConnectionHandles.tsx';
import { ConfirmDialog } from '#studio/components/dialog/ConfirmDialog.tsx';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { ICON_NAMES, IconFont } from '#studio/components/icons/IconFont.tsx';
import { NumericPresetInput, SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { ColorPickerInput } from '#studio/components/inputs/ColorPickerInput.tsx';
import { DebouncedNumberField, DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { SliderInput } from '#studio/components/inputs/SliderInput.tsx';
import { InspectorGroupHeader, UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { Notices, notify } from '#studio/components/notice.tsx';
import { SettingsLayout } from '#studio/components/settings-frame/SettingsLayout.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';

// Draws every widget in each of its states, to be looked at: the pictures lie in .cache/kit.

const nothing = () => undefined;
/**
 * The path is resolved from this test's folder, so three steps up lead to the folder that holds
 * `studio`: `picture('menu')` writes .cache/kit/menu.png there. Await the result, or the test goes
 * on to change the page while the picture is being taken.
 */
const picture = (name: string) => page.screenshot({ path: `../../../.cache/kit/${name}.png` });

// The widgets need the width: at Tailwind's default sizes the two columns take 480 + 320 pixels,
// and the gap and padding add 24 + 48, which makes 872 of the 1000. The settings window of 760 by
// 420 fits as well.
beforeAll(() => page.viewport(1000, 700));
// Goes back to Vitest's default viewport, so that tests which might share the page don't inherit
// the wide one.
afterAll(() => page.viewport(414, 896));

/**
 * The label has a fixed width and may not shrink, so the controls of successive rows start at the
 * same x position.
 */
function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="flex items-center gap-3">
      <span className="w-20 flex-none text-muted">{label}</span>
      {children}
    </div>
  );
}

test('buttons, fields and inspector cards', async () => {
  // `as const` keeps the literal types; as plain strings the names wouldn't fit a `variant`
  // property that accepts just certain words.
  const variants = ['primary', 'secondary', 'ghost', 'danger'] as const;
  // Label and value are the same text, so `value="中"` below selects the middle segment.
  const segments = ['左', '中', '右'].map((label) => ({ label, value: label }));
  // Four button states times four variants give 16 buttons. A row is labelled with the first key
  // of its state, so `{ size: 'compact' }` shows "size", and the empty state has no key and falls
  // back to "default". The connection handles are drawn inside a React Flow node because they need
  // its context, and the wrapper has a fixed height because React Flow fills its parent and would
  // otherwise collapse.
  const screen = await render(
    <div className="flex h-full gap-6 bg-app p-6">
      <div className="flex w-[480px] flex-col gap-3">
        {([{}, { size: 'compact' }, { disabled: true }, { loading: true }] as const).map((state) => (
          <Row key={JSON.stringify(state)} label={Object.keys(state)[0] ?? 'default'}>
            {variants.map((variant) => (
              <StudioButton key={variant} variant={variant} {...state}>
                <FolderOpen />
                打开作品
              </StudioButton>
            ))}
          </Row>
        ))}
        <Row label="icon">
          <StudioButton variant="ghost" className="is-icon" title="复制">
            <Copy />
          </StudioButton>
          <StudioButton variant="ghost" size="compact" className="is-icon" title="复制">
            <Copy />
          </StudioButton>
        </Row>
        <div className="flex flex-wrap gap-3 pt-2">
          {ICON_NAMES.map((name) => (
            <IconFont key={name} name={name} size={20} color="var(--color-text)" title={name} />
          ))}
        </div>
        <div className="h-32">
          <ReactFlow
            nodes={[{ id: 'scene', type: 'sample', position: { x: 60, y: 20 }, data: {} }]}
            nodeTypes={nodeTypes}
            proOptions={{ hideAttribution: true }}
          />
        </div>
      </div>
      <div className="w-80 self-start overflow-hidden rounded-md bg-panel">
        <InspectorGroupHeader title="交互" help="玩家在这里做出选择。" />
        <UnityComponent title="选项" help="说明" showChevron onRemove={nothing}>
          <Row label="标题">
            <DebouncedTextField value="雨夜的抉择" onCommit={nothing} />
          </Row>
          <Row label="说明">
            <DebouncedTextField textarea rows={2} value="" placeholder="多行输入" onCommit={nothing} />
          </Row>
          <Row label="时长">
            <DebouncedNumberField value={12.5} onCommit={nothing} />
          </Row>
          <Row label="音量">
            <SliderInput value={0.46} isPercentage onChange={nothing} />
          </Row>
          <Row label="禁用">
            <SliderInput value={30} disabled showInput={false} unit="s" onChange={nothing} />
          </Row>
          <Row label="对齐">
            <SegmentedControl options={segments} value="中" onChange={nothing} />
          </Row>
          <Row label="倒计时">
            <NumericPresetInput
              presets={[5, 10, 15].map((value) => ({ value, label: `${value}` }))}
              value={10}
              unit="秒"
              onChange={nothing}
            />
          </Row>
          <Row label="颜色">
            {['#7c8cff', 'rgba(255, 69, 58, 0.5)', ''].map((color) => (
              <ColorPickerInput key={color} value={color} onChange={nothing} />
            ))}
            <ColorPickerInput value="#30d158" disabled onChange={nothing} />
          </Row>
        </UnityComponent>
        <UnityComponent title="背景音乐" showChevron defaultCollapsed />
        <div className="p-3">
          <UnityComponent
            title="卡片"
            appearance="card"
            headerActions={<StudioButton size="compact">重置</StudioButton>}
          >
            内容
          </UnityComponent>
        </div>
      </div>
    </div>,
  );
  // Several text fields match, and a click needs exactly one, hence `first()`. The click gives
  // that field the focus, so the picture shows a focused field beside idle ones.
  await screen.getByRole('textbox').first().click();
  await picture('widgets');
  // The swatch is found by its colour as the title, so this text must stay equal to the first
  // colour in the list above.
  await screen.getByTitle('#7c8cff').click();
  // The button belongs to the opened panel. Without this wait the picture could be taken before
  // the panel is drawn.
  await expect.element(page.getByRole('button', { name: '完成' })).toBeVisible();
  await picture('colour-panel');
});

/**
 * Lives outside any component so that React Flow gets the same object on each render; a new one
 * each time would make it warn and mount the nodes again. The test above may use it before this
 * line because its callback runs only after the module has been evaluated. The key `sample` must
 * match the node's `type`.
 */
const nodeTypes = {
  sample: () => (
    <div className="w-40 rounded-md border border-line-strong bg-panel p-3">
      <TargetHandle />
      雨夜
      <SourceHandle />
    </div>
  ),
};

test('menus', async () => {
  // The list holds one entry for each look an item can have: heading, icon with key hint, submenu,
  // disabled, separator, checked, unchecked and dangerous. Separators carry ids too, and those
  // differ.
  const screen = await render(
    <div className="h-full bg-app p-6">
      <DropdownMenu
        trigger={<StudioButton>文件</StudioButton>}
        items={[
          { id: 'header', header: true, label: '作品' },
          { id: 'open', icon: <FolderOpen />, label: '打开作品文件夹', hint: 'Ctrl+O' },
          {
            id: 'recent',
            label: '最近打开',
            children: [
              { id: 'rain', label: '雨夜' },
              { id: 'sea', label: '海' },
            ],
          },
          { id: 'copy', icon: <Copy />, label: '复制', disabled: true },
          { id: 'line', separator: true },
          { id: 'zh', label: '中文', checked: true },
          { id: 'en', label: 'English', checked: false },
          { id: 'line2', separator: true },
          { id: 'delete', icon: <Trash2 />, label: '删除', danger: true },
        ]}
      />
    </div>,
  );
  await screen.getByRole('button', { name: '文件' }).click();
  // The submenu opens on hover, and the pointer stays there, so the picture shows both levels. The
  // next line waits for a child entry, since opening may take a moment.
  await page.getByRole('menuitem', { name: '最近打开' }).hover();
  await expect.element(page.getByRole('menuitem', { name: '雨夜' })).toBeVisible();
  await picture('menu');
});

/**
 * The layout doesn't keep the chosen section itself, so this wrapper holds it in state. The
 * content is fixed: choosing another section moves the selection but leaves the heading as it is.
 */
function SettingsExample() {
  const [section, setSection] = useState('general');
  return (
    <SettingsLayout
      searchable
      section={section}
      onSectionChange={setSection}
      sections={[
        { id: 'general', label: '通用', icon: Info, group: '设置' },
        { id: 'shortcuts', label: '快捷键', icon: Copy, group: '设置' },
        { id: 'about', label: '关于', icon: Info, group: '其他' },
      ]}
    >
      <h2 className="text-lg font-semibold">通用</h2>
    </SettingsLayout>
  );
}

test('a notice that takes long to read can be closed', async () => {
  await render(<Notices />);
  // Thirty seconds is far longer than the assertion below waits by default, so the notice can't
  // expire by itself and make the test pass without the button working.
  notify('warning', '作品文件已恢复', { duration: 30_000 });
  await page.getByRole('button', { name: '关闭' }).click();
  // The assertion is retried until it holds, which leaves time for a closing animation.
  await expect.element(page.getByText('作品文件已恢复')).not.toBeInTheDocument();
});

test('dialogs and notices', async () => {
  await render(
    <div className="h-full bg-panel p-6">
      <Notices />
      <DialogWindow
        title="设置"
        icon={<Info />}
        width={760}
        height={420}
        bodyScroll={false}
        className="settings-window"
        onClose={nothing}
      >
        <SettingsExample />
      </DialogWindow>
    </div>,
  );
  // Shows both kinds of input that `notify` takes here: a text, with an action button, and an
  // `Error` object. `Notices` is already mounted by the render above.
  notify('success', '作品已恢复', { action: { label: '打开文件夹', run: nothing } });
  notify('error', new Error('磁盘已满，未能保存作品'));
  await expect.element(page.getByText('作品已恢复')).toBeVisible();
  await picture('settings');

  // This render gets a container of its own and doesn't unmount the first, so the settings window
  // stays in the page behind the confirmation.
  await render(
    <ConfirmDialog
      open
      danger
      title="清空项目数据"
      message="即将清空当前作品在内存中的编辑数据。"
      detail="此操作不可撤销。本地文件夹里的文件不会被删除。"
      confirmLabel="确认清空"
      onConfirm={nothing}
      onCancel={nothing}
    />,
  );
  await expect.element(page.getByRole('button', { name: '确认清空' })).toBeVisible();
  await picture('confirm');
});
