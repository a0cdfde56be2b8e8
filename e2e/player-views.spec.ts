/*
 * Plays an exported case by other means than a mouse: once by keyboard alone on a page that is not
 * secure, once by touch on a phone-sized screen with a spoken answer. Both tests share the
 * browser's launch arguments, which provide a microphone and lead a made-up host name to the
 * loopback address. Only the keyboard test goes to that name, since browsers give the microphone
 * to secure pages, among which loopback counts. The phone test also starts a backend and reads
 * from its recorded calls what the player sent.
 */
import { expect, type Page, test } from '@playwright/test';
import { findTestBrowser } from '../studio/desktop/runtime/findBrowser.ts';
import { startDevBackend } from '../tools/dev-backend/server.ts';
import { exportCase } from './player-case.ts';

const FAKE_MICROPHONE = ['--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'];
/** Unlike the loopback address it makes no secure page, which lacks a part of the browser's functions. */
const PLAIN_HOST = 'films.test';
/**
 * A proxy would look up the host name by itself and the mapping would not apply, hence the switch
 * that turns proxies off.
 */
const args = [...FAKE_MICROPHONE, '--no-proxy-server', `--host-resolver-rules=MAP ${PLAIN_HOST} 127.0.0.1`];
test.use({ launchOptions: { executablePath: findTestBrowser(), args } });

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

test('by keyboard alone: a typed answer, a break, the evidence, and a priced chapter that stays locked', async ({
  page,
}) => {
  const work = exportCase('landscape');
  // Presses Tab until the target has the focus, so a control outside the tab order fails the test.
  // The short timeout and the interval of 0 keep the many presses quick.
  const reach = async (target: ReturnType<typeof button>) => {
    await expect(async () => {
      await page.keyboard.press('Tab');
      await expect(target).toBeFocused({ timeout: 50 });
    }).toPass({ intervals: [0] });
  };
  const press = async (name: string | RegExp) => {
    await reach(page.getByRole('button', { name }));
    await page.keyboard.press('Enter');
  };
  try {
    await page.addInitScript(() => {
      // A sound made by new Audio() is not part of the document, where no locator finds it. The
      // trap puts it into the head, and appendChild hands back the element that the constructor
      // has to return.
      window.Audio = new Proxy(Audio, { construct: (Sound) => document.head.appendChild(new Sound()) });
    });
    await page.goto((await work.serve()).replace('127.0.0.1', PLAIN_HOST));
    await press('开始');
    await press('打字');
    const inputMethod = await page.context().newCDPSession(page);
    await inputMethod.send('Input.imeSetComposition', { text: 'wo', selectionStart: 2, selectionEnd: 2 });
    // Key code 229 marks a key that the input method is handling. This Escape belongs to the
    // composition of "wo" and must not close the field, or the text that follows would have
    // nowhere to go.
    await inputMethod.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Escape', windowsVirtualKeyCode: 229 });
    await page.keyboard.insertText('我想四处找找');
    await page.keyboard.press('Enter');

    await expect(page.getByRole('radio')).toHaveCount(3);
    await page.reload();
    await press('开始');
    await expect(page.locator('audio')).toHaveJSProperty('paused', false);
    await expect(page.locator('audio')).toHaveJSProperty('volume', 0.6);
    // Reached after the reload without typing again, so the accepted answer was kept. A radio
    // group is one stop for Tab, and arrows move within it: the first arrow leads to a piece that
    // is refused, the second one on to the piece that wins.
    await reach(page.getByRole('radio').first());
    await page.keyboard.press('ArrowRight');
    await press('出示证物');
    await expect(page.getByRole('alert')).toContainText('换一件');
    await page.keyboard.press('Shift+Tab');
    await page.keyboard.press('ArrowRight');
    await press('出示证物');
    await expect(page.getByText('恭喜通关')).toBeVisible();

    await expect(page.locator('.player-hud button').last()).toHaveAccessibleName('物证手札');
    await press('物证手札');
    await expect(page.getByText('带血的裁纸刀')).toBeVisible();
    await page.keyboard.press('Escape');

    await expect(page.getByText('故事还在继续')).toBeVisible();
    await press('进入下一章');
    await expect(page.getByRole('alertdialog')).toContainText('25 金币');
    await press('返回');

    await press('探索进度');
    await press('章节');
    await press(/雾中的灯塔/);
    await expect(page.getByRole('alertdialog')).toContainText('25 金币');
    await expect(page.getByRole('alertdialog').getByRole('button')).toHaveText(['返回']);
    // Pressed without a Tab before it, so the dialog itself must have put the focus on its single
    // button.
    await page.keyboard.press('Enter');
    await expect(page.getByRole('alertdialog')).toBeHidden();
  } finally {
    work.end();
  }
});

test.describe('on a phone', () => {
  test.use({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true });

  test('holding the picture speeds it up, and a spoken answer is judged by the backend', async ({ page }) => {
    const [work, backend] = [exportCase('portrait'), await startDevBackend()];
    work.addAppConfig({ apiBase: backend.url, projectKey: 'project-key-of-key-1' });
    const touch = await page.context().newCDPSession(page);
    const lift = () => touch.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
    // A tap would lift the finger at once, so the touch is sent through the protocol and stays
    // down until lift. It lands in the middle: x 20 and width 100 give 70.
    const hold = async (target: ReturnType<typeof button>) => {
      const { x, y, width, height } = (await target.boundingBox())!;
      const touchPoints = [{ x: x + width / 2, y: y + height / 2 }];
      await touch.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints });
    };
    const film = page.locator('video:not(.is-waiting)');
    try {
      await page.goto(await work.serve());
      await page.locator('.stage-entity', { hasText: '开始' }).tap();
      await button(page, '离开').tap();
      await expect(button(page, '离开')).toBeHidden();
      await hold(page.locator('main'));
      await expect(film).toHaveJSProperty('playbackRate', 1.5);
      await lift();
      await expect(film).toHaveJSProperty('playbackRate', 1);
      await expect(page.getByRole('slider')).toBeHidden();
      // Skips ahead to the question. The checks of the speed come first, as they need a film that
      // still has some way to run.
      await film.evaluate((video: HTMLVideoElement) => (video.currentTime = 29.8));

      await hold(button(page, '按住说话'));
      // The test microphone only beeps now and then: every frame is looked at.
      await page.waitForFunction(() => (document.querySelector('.voice-meter i')?.clientHeight ?? 0) > 4);
      // A shorter press is no sentence.
      await page.waitForTimeout(500);
      await lift();
      await expect(page.getByRole('region', { name: '案件对质' })).toBeVisible();
      // Without a PUT the length is undefined, which fails as well, so this proves both that a
      // recording was sent and that it was not empty.
      expect(backend.calls.find(({ method }) => method === 'PUT')?.body.length).toBeGreaterThan(0);
    } finally {
      work.end();
      await backend.close();
    }
  });
});
