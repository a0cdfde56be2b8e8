/*
 * Runs both sidebars in a browser, with panels that the tests register themselves. The tests act
 * through clicks, keys, window events and the view state, then look at the page and at what was
 * stored. The panel registry, `localStorage` and detached windows are shared between tests, so
 * `afterEach` empties them; a panel must be listed in `added` to be removed there.
 */
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { page, userEvent } from 'vitest/browser';
import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { closeAllDetachedWindows, getDetachedWindows } from '#studio/components/detached-window/windows.ts';
import { panelRegistry } from '#studio/registries/registries.ts';
import { appendAgentMention } from '#studio/registries/signals/agentMention.ts';
import type { PanelDescriptor } from '#studio/registries/views.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { openTestWork } from '#studio/state/saving/testWork.ts';
import { getView, setView } from '#studio/state/view/viewState.ts';
import { AgentSidebar } from './AgentSidebar.tsx';
import { LeftSidebar } from './LeftSidebar.tsx';

const added: string[] = [];

function addPanel(name: string, more: Partial<PanelDescriptor> = {}): void {
  const id = `builtin.panel.${name}`;
  panelRegistry.register({
    id,
    icon: '◆',
    order: added.length,
    getLabel: () => name,
    render: () => `${name} 面板`,
    ...more,
  });
  // Holds the id built from the name, so `more` must not replace the id.
  added.push(id);
}

// Wider than the 1100 px up to which the right panel becomes a drawer.
beforeEach(() => page.viewport(1400, 800));
afterEach(async () => {
  // `splice(0)` also empties the list, so the next test's orders start at 0 again.
  for (const id of added.splice(0)) panelRegistry.unregister(id);
  closeAllDetachedWindows();
  localStorage.clear();
  await page.viewport(414, 896);
});

const button = (name: string) => page.getByRole('button', { name });

test('the panels of the work: chosen, hidden, greyed out, asked for, and as wide as the author likes', async () => {
  addPanel('outline');
  addPanel('inspector', { when: [{ key: 'canShowInspector' }] });
  addPanel('detective', { when: [{ key: 'canShowDetective' }] });
  const patchLocalState = vi.fn<() => Promise<void>>(async () => undefined);
  const readLocalState = async () => ({ sidebarWidth: { left: 300, right: 500 } });
  vi.stubGlobal('vantoroDesktop', { project: { readLocalState, patchLocalState } });
  openTestWork(createMinimalPloqSnapshot(), '/rain');
  await render(
    <div style={{ display: 'flex' }}>
      <LeftSidebar />
      <p style={{ marginLeft: 'auto' }}>画布</p>
    </div>,
  );
  await expect.element(page.getByText('outline 面板')).toBeVisible();
  // Both clauses are false, with different results: an ordinary built-in panel is greyed out, the
  // detective one has no button.
  await expect.element(button('inspector')).toBeDisabled();
  await expect.element(button('detective')).not.toBeInTheDocument();

  // The width remembered for the project wins over the `contentWidth` of 340.
  await expect.element(page.getByRole('separator')).toHaveAttribute('aria-valuenow', '300');
  await userEvent.dragAndDrop(page.getByRole('separator'), page.getByText('画布'));
  // The drag goes further than allowed and stops at 40 % of the 1400 px window.
  await vi.waitFor(() => expect(localStorage.getItem('halvenor:sidebar-width:left')).toBe('560'));
  page.getByRole('separator').element().focus();
  // One key press is a step of 16 px, so 560 becomes 544. The right sidebar's 500 must survive the
  // patch.
  await userEvent.keyboard('{ArrowLeft}');
  await vi.waitFor(() =>
    expect(patchLocalState).toHaveBeenLastCalledWith('/rain', { sidebarWidth: { left: 544, right: 500 } }),
  );
  expect(localStorage.getItem('halvenor:sidebar-width:left')).toBe('544');

  await button('outline').click();
  await expect.element(page.getByText('outline 面板')).not.toBeInTheDocument();
  const detail = { panelId: 'builtin.panel.detective' };
  // The request alone gets the panel listed, because a detective panel that is shown satisfies
  // `canShowDetective`.
  window.dispatchEvent(new CustomEvent('vts:open-left-panel', { detail }));
  await expect.element(page.getByText('detective 面板')).toBeVisible();
  setView({ viewportTab: 'preview' });
  // Once another panel is shown, the detective button goes again. The pick in the preview also
  // asks for the blueprint.
  await button('outline').click();
  await expect.element(button('detective')).not.toBeInTheDocument();
  expect(getView().forceViewportTab).toBe('blueprint');
});

test('a panel keeps the keys when a button takes itself away or can’t be used again', async () => {
  // Its buttons lose the focus in the two ways that `keepFocus` handles: one is removed by its own
  // click, the other disabled.
  function Row() {
    const [{ isThere, isSaved }, set] = useState({ isThere: true, isSaved: false });
    return (
      <>
        {isThere && <button onClick={() => set({ isThere: false, isSaved })}>移除</button>}
        <button disabled={isSaved} onClick={() => set({ isThere, isSaved: true })}>
          保存
        </button>
      </>
    );
  }
  addPanel('outline', { render: () => <Row /> });
  openTestWork(createMinimalPloqSnapshot(), '/rain');
  await render(<LeftSidebar />);
  for (const name of ['移除', '保存']) {
    await button(name).click();
    // Polls, because the focus moves in a microtask after the button has lost it.
    await expect.poll(() => document.activeElement?.className).toBe('sidebar-content');
  }
});

test('the buttons of contributed panels follow the work and the chapter that is shown', async () => {
  const when = [{ key: 'selectedChapterIndex', equals: 1 }];
  // Uses the work's text as the label, so that an edit shows in the button's name.
  const getLabel: PanelDescriptor['getLabel'] = (_, { snapshot }) => (snapshot as PloqSnapshot).markdown;
  for (const side of ['left', 'right'] as const) {
    added.push(`ext.a.b.${side}`);
    // Registers directly, since `addPanel` makes `builtin.` ids, for which `useWorkContext`
    // doesn't follow the work.
    panelRegistry.register({ id: added.at(-1)!, side, icon: '◆', order: 1, when, getLabel, render: () => null });
  }
  openTestWork({ ...createMinimalPloqSnapshot(), markdown: '初稿' }, '/rain');
  await render(
    <>
      <LeftSidebar />
      <AgentSidebar />
    </>,
  );
  // This is the right sidebar's button; the left one leaves out an extension's panel while its
  // clause is false.
  await expect.element(button('初稿')).toBeDisabled();
  setView({ selectedChapterIndex: 1 });
  await expect.poll(() => button('初稿').elements()).toHaveLength(2);
  await expect.element(button('初稿').last()).toBeEnabled();
  openDocument.work.edit((latest) => ({ ...latest, markdown: '定稿' }));
  await expect.poll(() => button('定稿').elements()).toHaveLength(2);
});

test('in a narrow window a panel lies over the work until the author goes on beside it', async () => {
  await page.viewport(1000, 700);
  addPanel('agent', { side: 'right' });
  await render(
    <div style={{ display: 'flex', height: 600 }}>
      <p style={{ flex: 1 }}>画布</p>
      <AgentSidebar />
    </div>,
  );
  const panel = page.getByText('agent 面板');
  await expect.element(panel).not.toBeVisible();
  await button('agent').click();
  // Presses inside the panel must not close it.
  await panel.dblClick();
  await expect.element(panel).toBeVisible();
  // Clicks near the corner of the text, as the open panel covers part of the work.
  await page.getByText('画布').click({ position: { x: 5, y: 5 } });
  await expect.element(panel).not.toBeVisible();
  appendAgentMention('@scene/雨夜');
  await expect.element(panel).toBeVisible();
});

function Assistant({ isDetached, onDetachPanel }: { isDetached?: boolean; onDetachPanel?: () => void }) {
  // The count lives in the component, so a second mount would show 0 again.
  const [count, setCount] = useState(0);
  return (
    <>
      <button onClick={() => setCount(count + 1)}>问题 {count}</button>
      {!isDetached && <button onClick={onDetachPanel}>弹出</button>}
    </>
  );
}

test('the assistant keeps its conversation while it moves into a window of its own and back', async () => {
  addPanel('agent', { side: 'right', render: Assistant as PanelDescriptor['render'] });
  addPanel('notes', { side: 'right' });
  await render(<AgentSidebar />);
  await button('问题 0').click();
  await button('弹出').click();
  const [win] = getDetachedWindows();
  // Reads the other window's document directly, because `page` looks in the test's own page.
  expect(win?.document.body.textContent).toContain('问题 1');
  await button('notes').click();
  await expect.element(page.getByText('notes 面板')).toBeVisible();
  expect(win?.closed).toBe(false);

  // Closing the window brings the assistant back as the active panel in place of the notes, so the
  // next click on its button hides it.
  win!.close();
  await expect.element(button('问题 1')).toBeVisible();
  await button('agent').click();
  await expect.element(button('问题 1')).not.toBeInTheDocument();
  expect(localStorage.getItem('halvenor:agent_sidebar_active_id')).toBe('none');
});
