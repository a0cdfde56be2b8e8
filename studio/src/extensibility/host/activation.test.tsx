/*
 * Runs small extension sources, written as strings, through the real activation and checks what
 * reaches the registries, the log and the extension's status. Such a source is loaded as a module
 * of its own and cannot see the test's variables, so the tests hand it functions as stubbed
 * globals. The tests share one extension id, and the deactivation after each of them removes what
 * it registered. Entries that draw something are rendered in the browser page, where layers and
 * clicks are real.
 */
import type { ComponentType } from 'react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { render } from 'vitest-browser-react/pure';
import { clearLogs, getRecentLogs } from '#studio/diagnostics/consoleLog.ts';
import { translate } from '#studio/i18n/language.tsx';
import {
  commandRegistry,
  dialogRegistry,
  menuRegistry,
  panelRegistry,
  statusBarRegistry,
} from '#studio/registries/registries.ts';
import { openDocument } from '#studio/state/document/openWork.ts';
import { choice, story } from '#studio/state/edits/testStory.ts';
import { getView, selectChapter } from '#studio/state/view/viewState.ts';
import { activateExtension, deactivateExtension } from './activation.ts';
import { getExtensionActivationError } from './status.ts';

const ID = 'ext.acme.hello';
/**
 * The body is pasted into `activate`, so it can use `host` and `await`.
 */
const running = (body: string) => `export async function activate(host) { ${body} }`;
const command = (name: string) => `host.commandRegistry.register({ id: '${ID}.${name}', run() {} });`;
/**
 * Keeps only this extension's commands and cuts off the id and the dot: 'ext.acme.hello.b' gives
 * 'b'.
 */
const commands = () => commandRegistry.getAll().flatMap(({ id }) => (id.startsWith(ID) ? id.slice(ID.length + 1) : []));

// Test files share the page, and so its console.
beforeEach(clearLogs);
// Also outdates an activation that is still under way, so it cannot register anything during the
// next test.
afterEach(() => {
  deactivateExtension(ID);
  clearLogs();
});

test('only the latest activation has any effect, and replaces what the one before registered', async () => {
  await activateExtension(ID, running(command('a')));
  // Both calls are made before either gets its turn. The first is outdated by then, so its source
  // is never loaded and its `throw 1` is reported nowhere.
  await Promise.all([activateExtension(ID, 'throw 1'), activateExtension(ID, running(command('b')))]);
  expect(commands()).toEqual(['b']);
  // One line for the load of `a` and one for `b`.
  expect(getRecentLogs(9).map(({ level }) => level)).toEqual(['info', 'info']);
});

// The two endings let the interrupted `activate` return normally or fail. Neither may leave a
// command, a log line or a status.
test.for(['', 'throw 1'])('a deactivation in the middle of activate leaves nothing behind %s', async (ending) => {
  vi.stubGlobal('interrupt', async () => deactivateExtension(ID));
  await activateExtension(ID, running(`await interrupt(); ${command('a')} ${ending}`));
  expect([commands(), getRecentLogs(9), getExtensionActivationError(ID)]).toEqual([[], [], undefined]);
});

test('an activate that does not return holds up nobody, and changes nothing when it goes on too late', async () => {
  let goOn!: () => void;
  const gate = new Promise<void>((resolve) => (goOn = resolve));
  // Calling `stall` both signals that `activate` has started and leaves it waiting at the gate.
  const reached = new Promise<void>((resolve) => vi.stubGlobal('stall', () => (resolve(), gate)));
  // Has to come before the activation, which sets its time limit with `setTimeout`. Other clocks
  // stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const stalled = activateExtension(ID, running(`await stall(); ${command('late')}`));
  // By now the module is loaded and the time limit is set, so there is a pending timer to fire.
  await reached;
  // Ends the five seconds at once, then restores the real timers for the second activation.
  vi.runOnlyPendingTimers().useRealTimers();
  await stalled;
  expect(getExtensionActivationError(ID)).toContain('仍未返回');

  await activateExtension(ID, running(command('b')));
  // The stalled `activate` now goes on and tries to register `late`, but its host is no longer the
  // running one.
  goOn();
  await gate;
  expect([commands(), getExtensionActivationError(ID)]).toEqual([['b'], undefined]);
});

// The rows are an entry without `activate`, a syntax error, an error thrown in `activate` and a
// registration that is refused. Only a part of each message is compared.
test.for([
  ['export const activate = 1', '没有导出 activate(host)'],
  ['export {', 'Unexpected'],
  [running('throw new Error("坏了")'), '坏了'],
  [running('host.panelRegistry.register({ id: "p", when: "hasWork" })'), 'when 必须是'],
])('%s is a status until the next activation', async ([source, message]) => {
  await activateExtension(ID, source!);
  expect(getExtensionActivationError(ID)).toContain(message);
  await activateExtension(ID, running(''));
  expect(getExtensionActivationError(ID)).toBeUndefined();
});

test('a label, icon or status-bar item that cannot be drawn takes nothing with it', async () => {
  // Silences the errors that this test provokes on purpose.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await activateExtension(
    ID,
    running(`const fail = () => { throw new Error('坏了'); };
      host.menuRegistry.register({ id: '${ID}.m', menuId: 'own', order: 1, getLabel: fail, icon: { no: 'element' } });
      host.statusBarRegistry.register({ id: '${ID}.s', order: 1, render: fail });`),
  );
  const [item] = menuRegistry.getItemsFor('own', translate, {});
  const Status = statusBarRegistry.get(`${ID}.s`)!.render;
  const { container } = await render(
    <p>
      {item?.icon}
      {item?.label}
      <Status />
    </p>,
  );
  // The only text is the id, which stands in for the failed label. The icon and the status bar
  // item draw nothing.
  expect(container.textContent).toBe(`${ID}.m`);
});

test("a dialog lies above the workbench's own layers", async () => {
  vi.stubGlobal('draw', (text: string) => <p className="fixed inset-0">{text}</p>);
  await activateExtension(
    ID,
    running(`host.dialogRegistry.register({ id: '${ID}.d', component: ({ text }) => draw(text) });`),
  );
  const Dialog = dialogRegistry.get(`${ID}.d`)!.component as ComponentType<object>;
  const screen = await render(
    <>
      <p className="fixed inset-0 z-30" />
      <Dialog {...{ text: '问' }} />
    </>,
  );
  // The z-30 layer covers the whole page, so the topmost element at any point shows which of the
  // two lies above.
  expect(document.elementFromPoint(9, 9)).toHaveTextContent('问');
  // The `pure` import does not clean up by itself, and a dialog over the whole page would catch
  // the clicks of the next test.
  await screen.unmount();
});

test('a left panel edits the work and leads the author through its props', async () => {
  openDocument.open(story({ interactions: [choice('door', ['leave'])] }), null);
  // Runs even if the test fails, since the open work and the chosen chapter are shared state.
  onTestFinished(() => (openDocument.close(), selectChapter(0)));
  // One click makes all four calls with no render in between, so each has to build on the result
  // of the one before. Chapter 1 exists only once `onAddChapter` has taken effect.
  const actions = `onUpdateNode('door', { label: '门' }); onUpdateMarkdown('大纲'); onAddChapter(); onSelectChapter(1);`;
  vi.stubGlobal('draw', (onClick: () => void, text: string) => <button onClick={onClick}>{text}</button>);
  await activateExtension(
    ID,
    running(`host.panelRegistry.register({ id: '${ID}.p', order: 9, getLabel: () => '',
      render: ({ snapshot, onUpdateNode, onUpdateMarkdown, onAddChapter, onSelectChapter }) =>
        draw(() => { ${actions} }, snapshot.chapters.length + ' 章') });`),
  );
  const Panel = panelRegistry.get(`${ID}.p`)!.render;
  const screen = await render(<Panel />);
  await screen.getByRole('button', { name: '1 章' }).click();
  // The new count shows that the panel is drawn again with the changed work.
  await expect.element(screen.getByRole('button', { name: '2 章' })).toBeVisible();
  await screen.unmount();
  const { markdown, chapters } = openDocument.current!;
  expect([markdown, chapters[0]!.interactions[0]!.label, getView().selectedChapterIndex]).toEqual(['大纲', '门', 1]);
});
