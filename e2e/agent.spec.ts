/*
 * Plays scripted model turns to the agent panel and checks what they do to the canvas, the chat
 * and the files of the work. The turns are scripted before the message or task that is to use
 * them; the outcome is then read from the cards and the last assistant message. The fixture copies
 * the sample and starts the studio, so a test begins with nine cards. A restart ends the process
 * and starts another on the same work, and the page it returns takes the place of the old one.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import sharp from 'sharp';
import { DEV_SIGN_IN, type DevBackend } from '../tools/dev-backend/server.ts';
import { readRuntimeInfo, runtimeFilePath } from '../studio/desktop/mcp/runtimeFile.ts';
import { connectOwnModel } from './agent-panel.ts';
import { test as base, expect, StudioApp } from './studio-app.ts';

const start = (studio: StudioApp, backend: DevBackend) =>
  studio.start({ args: ['--project', 'work'], env: { VTS_API_BASE: backend.url } });

const test = base.extend({
  studio: async ({ backend }, provide) => {
    const studio = new StudioApp();
    studio.copySample();
    await provide(await start(studio, backend));
    await studio.end();
  },
});

/**
 * Takes the last match, which in a chat belongs to the newest message that has such a button.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name }).last();
const field = (page: Page) => page.locator('.agent-composer textarea');
const answer = (page: Page) => page.locator('.agent-msg.is-assistant').last();
const cards = (page: Page) => page.locator('.react-flow__node');
const SAMPLE_CARDS = 9;
/**
 * One model turn that calls a tool. The next entry of the script is played once that call has been
 * allowed or refused.
 */
const createScene = (label: string) => ({ calls: [{ name: 'graph_createScene', arguments: { label } }] });

async function say(page: Page, text: string) {
  await field(page).fill(text);
  await field(page).press('Enter');
}

/** Sending asks for the sign-in; the text stays in the composer. */
async function signIn(page: Page) {
  await say(page, '你好');
  await page.getByRole('dialog').getByRole('textbox').first().fill('dev');
  await page.locator('input[type=password]').fill(DEV_SIGN_IN.password);
  await page.keyboard.press('Enter');
  await expect(page.getByRole('dialog')).toHaveCount(0);
}

async function restart(studio: StudioApp, backend: DevBackend, signal: NodeJS.Signals): Promise<Page> {
  await studio.stop(signal);
  return (await start(studio, backend)).page;
}

test('with an endpoint of their own an author approves, refuses, and takes the task back after a restart', async ({
  page,
  studio,
  backend,
}) => {
  test.slow();
  await connectOwnModel(page, backend);
  await button(page, '帮我批准').click();
  await page.getByRole('menuitemradio', { name: '请求批准' }).click();

  // Bold marks and angle brackets test the Markdown display, and the picture must shrink to its
  // alternative text 图, with no image element that would fetch the address.
  const text = '**好了** Array<string> ![图](http://localhost:1/a.png)';
  backend.scriptAgent([createScene('暗礁'), createScene('沉船'), { text }]);
  await field(page).pressSequentially('@scene/');
  await expect(page.locator('.agent-mentions')).toBeVisible();
  await page.keyboard.type('灯室');
  await page.keyboard.press('Enter');
  await expect(field(page)).toHaveValue('@scene/灯室 ');
  await expect(page.locator('.agent-composer .agent-chips')).toContainText('T)');
  await page.keyboard.type('之后加两个场景');
  // During composition Enter confirms a candidate of the input method, so it must not send. The
  // plain Enter after it does.
  await field(page).dispatchEvent('keydown', { key: 'Enter', isComposing: true });
  await expect(page.locator('.agent-msg')).toHaveCount(0);
  await page.keyboard.press('Enter');
  await button(page, '允许一次').click();
  await expect(page.getByLabel('待确认操作')).toContainText('沉船');
  await button(page, '拒绝').click();
  await expect(answer(page).locator('.md-viewer')).toHaveText('好了 Array<string> 图');
  await expect(answer(page).locator('img')).toHaveCount(0);
  // The first scene was allowed and the second refused, so 9 cards become 10.
  await expect(cards(page)).toHaveCount(SAMPLE_CARDS + 1);

  // The notice shows that the new scene is on the disk before the process is ended.
  await expect(page.getByText('已保存', { exact: true })).toBeVisible();
  const again = await restart(studio, backend, 'SIGTERM');
  await expect(cards(again)).toHaveCount(SAMPLE_CARDS + 1);
  // The round's record has to outlive the restart for this button to work. It takes 10 cards back
  // to 9.
  await button(again, '撤销此轮修改').click();
  await button(again, '确认撤销').click();
  await expect(answer(again)).toContainText('已撤销本轮修改');
  await expect(cards(again)).toHaveCount(SAMPLE_CARDS);
});

test('with a hosted model an author attaches, steers, stops, survives a failure, and searches', async ({
  page,
  studio,
  backend,
}) => {
  test.slow();
  await signIn(page);
  const uncaught: Error[] = [];
  page.on('pageerror', (error) => uncaught.push(error));

  const picture = join(studio.folder, 'icon@2x.png');
  await sharp({ create: { width: 8, height: 8, channels: 3, background: 'teal' } }).toFile(picture);
  // The same file is attached twice. Its "@" becomes "_" in the stored name, and the second copy
  // gets "-2" instead of replacing the first.
  for (const count of [1, 2]) {
    await page.locator('.agent-composer input[type=file]').setInputFiles(picture);
    await expect(page.locator('.agent-composer .agent-chip')).toHaveCount(count);
  }
  expect(readdirSync(join(studio.folder, 'work/agent-uploads'))).toEqual(['icon_2x-2.png', 'icon_2x.png']);
  // The reply is 5 characters repeated 2000 times, sent in pieces 100 ms apart. It is still
  // running while a message is queued and Escape is pressed.
  backend.scriptAgent([
    { thinking: '先想一想。', ...createScene('暗礁') },
    { text: '海浪很大。'.repeat(2000), pieceMs: 100 },
  ]);
  // Sends the text that the sign-in has left in the composer.
  await field(page).press('Enter');
  await expect(answer(page)).toContainText('海浪很大');
  await say(page, '再短一些');
  await expect(page.locator('.agent-msg.is-user').last()).toContainText('已排队');
  await expect(answer(page).getByRole('status')).toContainText('正在回复');
  // The click takes the focus out of the composer, and Escape must stop the reply from the canvas
  // too.
  await cards(page).first().click();
  await page.keyboard.press('Escape');
  await expect(answer(page)).toContainText('已停止生成，改动已保留');

  // The first turn breaks off and raises the alert; the second is left for the retry.
  backend.scriptAgent([{ text: '说到一半', cutOff: true }, { text: '又可以了' }]);
  await say(page, '继续');
  await expect(page.locator('.agent-list').getByRole('alert')).toBeVisible();
  // The pictures sent earlier are gone from the backend, and the conversation must go on all the
  // same.
  backend.forgetImages();
  await say(page, '再试一次');
  await expect(answer(page).locator('.md-viewer')).toHaveText('又可以了');

  await page.keyboard.press('Control+f');
  await page.getByLabel('搜索聊天记录…').fill('你好');
  await page.getByTitle('点击定位到完整对话').click();
  await expect(page.locator('.agent-msg').first()).toBeInViewport();

  // Waiting starts before the click, so the event of a window that opens quickly is not missed.
  const opened = page.context().waitForEvent('page');
  await button(page, '弹出独立窗口').click();
  await expect(answer(await opened)).toContainText('又可以了');
  expect(uncaught).toEqual([]);
});

test('an outside client hands over a task, and one that a kill cut short can still be taken back', async ({
  page,
  studio,
  backend,
}) => {
  test.slow();
  await signIn(page);
  // The running studio leaves its port and token in the user data folder, so this can be read only
  // after the start.
  const { port, token } = readRuntimeInfo(runtimeFilePath(studio.userData))!;
  // The HTTP status is not looked at: a failed request comes back as its JSON, which the checks
  // compare.
  const ask = async (route: string, body: object): Promise<unknown> => {
    const headers = { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
    const address = `http://127.0.0.1:${port}/api/agent/${route}`;
    return (await fetch(address, { method: 'POST', headers, body: JSON.stringify(body) })).json();
  };
  backend.scriptAgent([createScene('暗礁'), { text: '加好了' }]);
  expect(await ask('task', { prompt: '加一个场景' })).toMatchObject({ data: { status: 'success', output: '加好了' } });
  await expect(cards(page)).toHaveCount(SAMPLE_CARDS + 1);
  expect(await ask('chat', { message: '你好', sessionId: 'none' })).toMatchObject({ data: { status: 'error' } });

  // The pause of ten minutes holds the round open after its scene is added, so the kill falls in
  // the middle of it.
  backend.scriptAgent([createScene('沉船'), { text: '还在想', pauseMs: 600_000 }]);
  await ask('task', { prompt: '再加一个', wait: false });
  const holds = (folder: string, text: string) =>
    readdirSync(join(studio.folder, 'work', folder))
      .filter((name) => name.endsWith('.json'))
      .some((name) => readFileSync(join(studio.folder, 'work', folder, name), 'utf8').includes(text));
  // SIGKILL gives no chance to write anything more, so both the chapter and the session must hold
  // the scene first. A read that fails while a file is being replaced is simply tried again.
  for (const folder of ['chapters', '.HV/agent-sessions'])
    await expect(() => expect(holds(folder, '沉船')).toBe(true)).toPass();
  const again = await restart(studio, backend, 'SIGKILL');
  await expect(cards(again)).toHaveCount(SAMPLE_CARDS + 2);
  const opened = again.context().waitForEvent('page');
  await button(again, '弹出独立窗口').click();
  const popOut = await opened;
  await button(popOut, '撤销此轮修改').click();
  await button(popOut, '确认撤销').click();
  // Undoing takes back the interrupted round alone, 11 cards to 10, and the main window follows
  // the separate one.
  await expect(cards(again)).toHaveCount(SAMPLE_CARDS + 1);
});
