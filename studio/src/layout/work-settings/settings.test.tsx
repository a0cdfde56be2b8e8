import { type ReactNode, useEffect } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react/pure';
import { createMinimalPloqSnapshot, DEFAULT_INTERACTION_LAYOUT } from '#schema';
import { ChapterAccessControl } from '#studio/layout/commercial/TargetControls.tsx';
import { InteractionLayoutDialog } from '#studio/layout/interaction-layout/InteractionLayoutDialog.tsx';
import type { LayoutPatch } from '#studio/layout/interaction-layout/layoutDraft.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { getView, setView } from '#studio/state/view/viewState.ts';
import { ManifestPane } from './ManifestPane.tsx';
import { fromDateTimeLocal, parseGenres, toDateTimeLocal } from './metaFields.ts';
import { ProjectMetaHeaderSection } from './ProjectMetaHeader.tsx';
import { ThemesPane } from './ThemesPane.tsx';

beforeEach(() => openDocument.open(createMinimalPloqSnapshot(), null));
afterEach(() => openDocument.close());

const main = () => openDocument.current!.main;
const button = (name: string) => page.getByRole('button', { name, exact: true });

/** Stands for the assistant, which writes into the records that the panes edit. */
function BusyWriter({ onWrite, children }: { onWrite: () => void; children: ReactNode }) {
  useEffect(() => {
    const timer = setInterval(() => {
      openDocument.work.edit((work) => {
        const meta = { ...work.main.meta, status: `${work.main.meta.status}.` };
        return { ...work, main: { ...work.main, meta } };
      });
      onWrite();
    }, 50);
    return () => clearInterval(timer);
  }, [onWrite]);
  return children;
}

test('quick edits in several panes, beside a busy writer, lose nothing', async () => {
  const { status } = main().meta;
  const onWrite = vi.fn<() => void>();
  await render(
    <BusyWriter onWrite={onWrite}>
      <ManifestPane />
      <ThemesPane />
    </BusyWriter>,
  );
  await page.getByRole('textbox', { name: '作品标题' }).fill('雾港');
  await expect.poll(() => main().meta.title).toBe('雾港');
  // In one task, so that none of them sees another drawn.
  for (const name of ['2.0x', '胶片暖调', '百分百', '胶囊']) (button(name).element() as HTMLElement).click();
  expect(main().meta).toMatchObject({
    title: '雾港',
    longPressSpeed: { rate: 2 },
    status: status + '.'.repeat(onWrite.mock.calls.length),
  });
  expect(main().themes[0]?.layout).toMatchObject({
    optionTextColor: '#fef3c7',
    optionsSizing: 'percent',
    optionRadius: 20,
  });
});

test('the header serves the requests for its own tabs, and a refused id says so', async () => {
  await render(<ProjectMetaHeaderSection />);
  setView({ forcePaneTab: 'variables', forceThemesNodeType: null });
  await expect.element(page.getByRole('button', { expanded: false })).toBeVisible();
  expect(getView().forcePaneTab).toBe('variables');
  setView({ forcePaneTab: 'manifest' });
  await button('高级技术档案').click();
  expect(getView().forcePaneTab).toBeNull();

  const { bundleId } = main().meta;
  const field = page.getByRole('textbox', { name: '项目 ID' });
  for (const [typed, stored] of [
    ['？！', bundleId],
    ['fog harbour!', 'fogharbour'],
  ] as const) {
    await field.fill(typed);
    await userEvent.keyboard('{Enter}');
    await expect.element(page.getByRole('alert')).toHaveTextContent('只能包含字母');
    await expect.element(field).toHaveValue(stored);
    expect(main().meta.bundleId).toBe(stored);
  }
});

test("a chapter's rule keeps one method, and its price goes with the coins", async () => {
  await render(<ChapterAccessControl chapterIndex={0} />);
  const policy = () => main().commercial?.points[0]?.policy;
  await button('访问方式').click();
  await page.getByRole('menuitemradio', { name: '单独解锁' }).click();
  await page.getByRole('spinbutton', { name: '金币价格' }).fill('2.5');
  await expect.element(page.getByRole('alert')).toHaveTextContent('当前仍为 10');
  const coins = page.getByRole('checkbox', { name: '金币' });
  await coins.click();
  expect(policy()).toEqual({ mode: 'restricted', methods: ['subscription'] });
  await expect.element(page.getByRole('checkbox', { name: '会员' })).toBeDisabled();
  await coins.click();
  expect(policy()).toEqual({ mode: 'restricted', methods: ['subscription', 'coins'], coinPrice: 10 });
});

test('the layout dialog shows a change at once, and hands over what is still being typed when it closes', async () => {
  const sent: LayoutPatch = {};
  const dialog = await render(
    <InteractionLayoutDialog
      layout={{
        ...DEFAULT_INTERACTION_LAYOUT,
        optionShowBorder: true,
        optionBorderWidth: 2,
        optionBorderColor: '#fff',
      }}
      resources={null}
      onUpdate={(patch) => Object.assign(sent, patch)}
      onCancel={() => undefined}
    />,
  );
  await page.getByRole('textbox', { name: '文字颜色' }).fill('#ff0000');
  await expect.element(page.getByText('选项三')).toHaveStyle({ color: 'rgb(255, 0, 0)', fontWeight: '600' });
  // As in the game, a border's colour lies around the button and never below a translucent one.
  const button = document.querySelector('.layout-preview .stage-entity-button')!;
  expect(getComputedStyle(button)).toMatchObject({ borderWidth: '2px', backgroundColor: 'rgba(0, 0, 0, 0)' });
  await page.getByRole('spinbutton', { name: '圆角' }).fill('500');
  await dialog.unmount();
  expect(sent).toEqual({ optionTextColor: '#ff0000', optionRadius: 60 });
});

test('dates and genres come back from their fields', () => {
  expect(fromDateTimeLocal(toDateTimeLocal('2024-03-05T07:08:09.123Z'))).toBe('2024-03-05T07:08:00.000Z');
  expect([toDateTimeLocal('昨天'), fromDateTimeLocal('')]).toEqual(['', '']);
  expect(parseGenres('悬疑, ,解谜，推理,')).toEqual(['悬疑', '解谜，推理']);
});
