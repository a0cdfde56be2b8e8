/*
 * Covers how an author's words are matched to a studio place, and when that place may be shown.
 * The table compares only ids from the matcher. The other test swaps the global `window` for a
 * bare `EventTarget` and collects the details of the events sent to it. The reveal context
 * outlives a test, so it is put back after each one.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  resolveStudioLocation,
  REVEAL_STUDIO_LOCATION_EVENT,
  revealStudioLocation,
  syncStudioRevealContext,
} from './places.ts';

afterEach(() => {
  syncStudioRevealContext({ workbenchReady: true, hasSelectedNode: false });
  vi.unstubAllGlobals();
});

test.each([
  ['Inspector', 'inspector'],
  [' 资源池 ', 'resources'],
  ['超时时间怎么设置', 'inspector'],
  ['倒计时条的颜色', 'inspector-layout'],
  ['结局主题怎么改', 'settings-themes-ending'],
  ['结局在哪', 'settings-themes-ending'],
  ['BGM', 'inspector'],
  ['素材预览', 'viewport-preview'],
  ['进入画面排版', 'viewport-stage'],
  ['Where are the variables?', 'state-variables'],
  ['变', undefined],
  ['', undefined],
])('"%s" means %s', (words, id) => {
  expect(resolveStudioLocation(words)?.id).toBe(id);
});

test('a place is shown only when it can be, and the answer says how to get there', () => {
  const window = new EventTarget();
  const shown: unknown[] = [];
  window.addEventListener(REVEAL_STUDIO_LOCATION_EVENT, (event) => shown.push((event as CustomEvent).detail));
  vi.stubGlobal('window', window);

  expect(revealStudioLocation(' 变 ')).toMatchObject({ opened: false, label: '变' });
  expect(revealStudioLocation('节点属性')).toMatchObject({
    opened: false,
    hint: expect.stringContaining('先在画布点中'),
  });
  // No selected node is needed here: the refusal comes from the view state, which holds no
  // previewed asset.
  expect(revealStudioLocation('素材预览')).toMatchObject({
    opened: false,
    hint: expect.stringContaining('双击一个素材'),
  });
  syncStudioRevealContext({ workbenchReady: false, hasSelectedNode: false });
  expect(revealStudioLocation('节点属性')).toMatchObject({ opened: false, hint: expect.stringContaining('开始页') });
  // None of the refused calls above may send an event.
  expect(shown).toEqual([]);

  syncStudioRevealContext({ workbenchReady: true, hasSelectedNode: true });
  expect(revealStudioLocation('节点属性')).toMatchObject({ opened: true, label: '节点属性' });
  expect(shown).toMatchObject([{ id: 'inspector', leftPanelId: 'builtin.panel.inspector' }]);
});
