import { expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import * as Vue from 'vue';
import { compileRuntimeExtension } from '../compile/runtimeBundle.ts';
import { DEV_EXTENSION_TEMPLATES, type DevExtensionTemplateId } from './catalogue.ts';

/** Compiles a starter in the page and shows one of its views. Changes of the answered props reach the view. */
async function show<Props extends object>(templateId: DevExtensionTemplateId, viewId: string, given: Props) {
  // Looks the template up by id, so the order of the catalogue doesn't matter. The files stay in
  // memory and are never written to a disk.
  const files = DEV_EXTENSION_TEMPLATES.find(({ id }) => id === templateId)!.buildFiles({ id: 'ext.a.b', name: '' });
  // Answers the compiler's requests from the record of files, with null for a path that the
  // starter doesn't have.
  const { code, css } = await compileRuntimeExtension('index.ts', async (path) => files[path] ?? null);
  // oxlint-disable-next-line typescript/no-implied-eval -- as the player runs it
  const views: { id: string; component: Vue.Component }[] = new Function('Vue', code)(Vue).views;
  // An id that the starter doesn't offer makes this destructuring throw, so the test fails here
  // rather than on an empty page.
  const { component } = views.find(({ id }) => id === viewId)!;
  // Shallow, so the mocks and data inside the props stay plain objects. A test therefore has to
  // assign a whole prop, as in `props.snapshot = …`; a change deeper inside would not be noticed.
  const props = Vue.shallowReactive(given);
  // The props are spread inside the render function, so each of them is read while rendering and a
  // later assignment renders the view again. The compiled styles have to be added by hand, and the
  // star chart's test measures positions that depend on them.
  const app = Vue.createApp(() => [Vue.h('style', { innerHTML: css }), Vue.h(component, { ...(props as object) })]);
  const frame = document.body.appendChild(document.createElement('div'));
  // Fills the window from its top left corner, so that measured positions don't depend on the
  // margins of the page or on other content.
  frame.style.cssText = 'position: fixed; inset: 0';
  app.mount(frame);
  // Runs after a failed test too. A view left behind would be found by the next test, because the
  // locators search the whole page.
  onTestFinished(() => {
    app.unmount();
    frame.remove();
  });
  return { props, frame };
}

/**
 * A string also matches a part of the name, which is why the card `a` is looked up with `/^a$/`: a
 * plain `a` would find `apart` as well. The element is searched again at each use, so a locator
 * outlives a change of the label.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name });

// Plays two rounds. The first shows that a new snapshot of the same execution doesn't interrupt a
// charge and that the result is handed in once; the second that hiding the view ends a charge and
// that a failing finish is reported.
test('the mini-game scores the band under the needle, once for each execution', async () => {
  // Set when the view calls gameClock.onTick. From then on the test moves the time itself, so the
  // needle doesn't depend on real time.
  let tick!: (time: { delta: number }) => void;
  // Makes a new object at each call, even for the same id, so the view can't pass by comparing
  // objects.
  const snapshotOf = (nodeExecutionId: string) => ({ execution: { nodeExecutionId }, currentInteraction: null });
  const finish = vi.fn();
  // The settings are awkward on purpose of the checks below: blueScore is 1200 while 999 points
  // are expected, and redWidth isn't a number. Settings that are left out, such as the gold score,
  // fall to the view's own defaults.
  const { props } = await show('runtime-minigame', 'minigame', {
    sdk: {},
    navigation: {},
    snapshot: snapshotOf('first'),
    visible: true,
    config: { sweepSpeed: 100, blueScore: 1200, redWidth: 'abc' },
    gameClock: { onTick: (listener: typeof tick) => ((tick = listener), () => {}) },
    finish,
  });
  // Presses without letting go, so the charge is still running when this returns and the caller
  // decides how it ends.
  const charge = async (ticks: number) => {
    // Also proves that the round before is over, since the button has another name while charging
    // and after the result.
    await expect.element(button('按住蓄力')).toBeEnabled();
    // A dispatched event has no default action, so the browser doesn't move the focus by itself.
    // The focus checked later has to be set by the view.
    button('按住蓄力').element().dispatchEvent(new MouseEvent('mousedown'));
    for (let count = 0; count < ticks; count++) tick({ delta: 0.5 });
  };

  await charge(5);
  // Every snapshot brings a new execution record.
  props.snapshot = snapshotOf('first');
  // The label still shows the charge after the snapshot was replaced, so the round was not started
  // again. The focus matters because the space bar below reaches whichever element has it.
  await expect.element(button('蓄力 25%')).toHaveFocus();
  await userEvent.keyboard(' ');
  await expect.element(button('本局 999 分')).toBeDisabled();
  // Compares the whole list of calls, so a second submission would fail here as well as a wrong
  // score.
  expect(finish.mock.calls).toEqual([[{ score: 999 }]]);

  // Another id makes a new round: the button that was disabled with its score becomes usable
  // again, which `charge` waits for.
  props.snapshot = snapshotOf('second');
  await charge(3);
  props.visible = false;
  // Vue gathers changes within one tick. Without this pause, false and true would cancel out and
  // the view would never learn that it was hidden.
  await Vue.nextTick();
  props.visible = true;
  finish.mockImplementation(() => {
    throw new Error('NOT_READY');
  });
  // Starts by waiting for the idle button, so it would time out if the charge from before the
  // hiding were still going on.
  await charge(30);
  await userEvent.keyboard(' ');
  // The score stays on show although finish threw, and the error's message appears beside it.
  await expect.element(button('本局 50 分')).toBeVisible();
  await expect.element(page.getByRole('status')).toHaveTextContent('交卷失败：NOT_READY');
});

// The edges form a ring, a to b to c and back to a, so a layout that followed them without
// remembering nodes would never end. `apart` has no edge at all and still needs a place.
test('the star chart hides what was not played, and a click on a card rewinds', async () => {
  // The first rewind waits for a confirmation and later ones are accepted at once, so the same
  // card can be clicked for both cases.
  const rewindTo = vi.fn().mockReturnValueOnce('authorization-pending').mockReturnValue('accepted');
  const closeSurface = vi.fn();
  const { props, frame } = await show('runtime-starchart', 'starchart', {
    sdk: { starchart: { model: () => ({}), live: () => true, rewindTo } },
    navigation: { closeSurface },
    config: {},
    dataSource: {
      nodes: ['apart', 'a', 'b', 'c'].map((id) => ({ id, label: id, chapterIndex: 0, isEntry: id === 'a' })),
      edges: ['ab', 'bc', 'ca'].map((id) => ({ id, source: id[0], target: id[1], label: `to ${id[1]}` })),
      timeline: { chapterIndex: null },
      progress: { visitedNodeIds: ['a'], currentNodeId: 'b', completion: { 0: { percent: 50 } } },
    },
  });
  // Gives each card as its text and its place in the drawing, such as `b,240,0` for b at 240 from
  // the left and 0 from the top.
  const cards = () =>
    [...frame.querySelectorAll<HTMLElement>('.card')].map(({ textContent, offsetLeft: x, offsetTop: y }) =>
      [textContent, x, y].join(),
    );
  // a is drawn because it was visited and b because it is the current node, although b isn't among
  // the visited ones. c and `apart` are missing, yet a sits at 150 rather than 0: `apart` keeps
  // its place above it.
  expect(cards()).toEqual(['a,0,150', 'b,240,0']);
  // The choice leading to c would give the story away too, so its label has to be missing along
  // with its card.
  expect(frame.querySelector('.labels')!.textContent).toBe('to b');

  props.config = { fogMode: 'ghost' };
  // In this mode `apart` is on the page as a placeholder. The click on it must do nothing, which
  // the list of calls below confirms by naming a alone.
  await button('apart').click();
  await button(/^a$/).click();
  await expect.element(page.getByText('回溯已提交，等待确认…')).toBeVisible();
  expect(closeSurface).not.toHaveBeenCalled();
  await button(/^a$/).click();
  // Two rewinds to a, and one closing without arguments, which belongs to the accepted one.
  expect([rewindTo.mock.calls, closeSurface.mock.calls]).toEqual([[['a'], ['a']], [[]]]);

  // The drag begins on a card that can be clicked, so it also checks that moving the chart isn't
  // taken for a click.
  await userEvent.dragAndDrop(button(/^a$/), button('apart'));
  // The drawing is expected to start 40 from the top. Dragging from a, at 150, to `apart`, at 0,
  // moves it up by 150, so its top ends at -110.
  expect(frame.querySelector('.drawing')!.getBoundingClientRect().top).toBeCloseTo(40 - 150, 0);
  expect(rewindTo).toHaveBeenCalledTimes(2);
});

// The third chapter is paid for but has no entry in chapterAccessible. It must show as locked, not
// as bought: payment alone doesn't open a chapter.
test('the chapter list tells what is locked, and when the star chart does not open', async () => {
  const { frame } = await show('runtime-chapters', 'chapters', {
    navigation: { openSurface: () => Promise.reject(new Error('CAPABILITY_DENIED')) },
    dataSource: {
      chapters: ['一', '二', '三'].map((label, index) => ({ index, label, title: '' })),
      timeline: { chapterIndex: 0 },
      progress: { chapterAccessible: [true, true] },
      entitlement: { paidChapterIndexes: [1, 2] },
    },
  });
  const rows = [...frame.querySelectorAll('.row')].map(({ textContent }) => textContent);
  // A row's text is its label, its state and, if it can be entered, the link to the star chart.
  // The locked row has no link.
  expect(rows).toEqual(['一当前章进入 ›', '二已购进入 ›', '三未解锁']);
  // openSurface rejects, so the message appears only if the view catches the error.
  await button(/二/).click();
  await expect.element(page.getByText('打开星路图失败')).toBeVisible();
});

// Neither button may start anything before the snapshot is ready. After a failed start the page
// must show the reason and let the player try again.
test('the start page waits for the player, and shows why a start failed', async () => {
  const { props } = await show('runtime-entry', 'entry', {
    sdk: {},
    navigation: { openPlayback: ({ start }: { start: string }) => Promise.reject(new Error(`no ${start}`)) },
    snapshot: { ready: false, scene: null },
    visible: true,
  });
  await expect.element(button('开始游戏')).toBeDisabled();
  props.snapshot = { ready: true, scene: null };
  await button('继续游戏').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('no continue');
  await expect.element(button('开始游戏')).toBeEnabled();
});
