/*
 * Checks the studio's MCP bridge from outside, with a client started from the same configuration
 * that an author copies out of the dialog. In the first test the client builds a small branching
 * work while the author renames it, plays it through the simulator, and stays connected while the
 * studio quits and starts again. The second test signs in against a development backend, makes a
 * key and revokes it under a running client. Ids returned by `buildFork` carry through the first
 * test, so its steps can't be reordered freely.
 */
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { StdioServerParameters } from '@modelcontextprotocol/sdk/client/stdio.js';
import type { Locator, Page } from '@playwright/test';
import sharp from 'sharp';
import { startDevBackend } from '../tools/dev-backend/server.ts';
import { connectMcpClient } from './mcp-client.ts';
import { expect, StudioApp, test } from './studio-app.ts';

type McpClient = Awaited<ReturnType<typeof connectMcpClient>>;
type Node = { id: string; label: string };

/**
 * Waits until the dialog reports the bridge as running, because a client started from the
 * configuration needs it.
 */
async function openMcpDialog(page: Page) {
  await page.getByRole('button', { name: '开始创作' }).click();
  await page.getByRole('button', { name: 'MCP', exact: true }).click();
  const dialog = page.getByRole('dialog', { name: '外部智能体 MCP 连接与协同' });
  await expect(dialog).toContainText('本地实时 Bridge 运行中');
  return dialog;
}

/** As an author copies it from the dialog. */
const readConfiguration = async (dialog: Locator) =>
  JSON.parse(await dialog.locator('pre').innerText()) as { mcpServers: Record<string, StdioServerParameters> };

/** A fork whose second way opens once a button on its stage has been pressed. */
async function buildFork(client: McpClient) {
  await client.call('graph_batchCreateStoryBranch', {
    branchName: '岔路',
    scenes: [{ name: '离开' }, { name: '推门', endingType: 'victory' }],
    interaction: {
      name: '门前',
      options: [
        { label: '离开', targetIndex: 0 },
        { label: '推门', targetIndex: 1 },
      ],
    },
  });
  await client.call('variables_createVariable', {
    key: 'courage',
    displayName: '勇气',
    type: 'number',
    defaultValue: 0,
  });
  // Two scenes were asked for and three are there, as the new work already had one.
  const { scenes, interactions } = await client.call<{ scenes: Node[]; interactions: Node[] }>('graph_getChapter');
  expect(scenes).toHaveLength(3);
  const nodeId = interactions[0]!.id;
  // The outputs come in the order of the options, so index 1 is 推门. The condition is put on that
  // existing output by passing its id, and the test later selects the same id.
  const { outputs } = await client.call<{ outputs: Node[] }>('stage_getStageData', { nodeId, view: 'summary' });
  const outputId = outputs[1]!.id;
  const requiredConditions = [{ variableName: 'courage', operator: '>=', value: 1 }];
  await client.call('stage_addOutput', { nodeId, outputId, name: '推门', requiredConditions });
  // A click sends the signal `breathe`, and the receiver listening for that name changes
  // `courage`. No amount is given, and the test expects 1 after one click: 0 becomes 1, and the
  // condition `>= 1` on the second way is met.
  await client.call('stage_addEntity', {
    nodeId,
    entity: {
      id: 'breathe',
      layoutMode: 'free',
      transform: { y: -0.2, w: 0.6, h: 0.3 },
      visual: { text: '深呼吸', backgroundType: 'color', backgroundColor: '#ff0000' },
      emitters: [{ event: 'click', signalName: 'breathe' }],
      receivers: [
        { listenSignal: 'breathe', actionType: 'modify_variable', variableMutation: { variableName: 'courage' } },
      ],
    },
  });
  return { nodeId, outputId, behindTheDoor: scenes.find(({ label }) => label === '推门')!.id };
}

/** The share of a screenshot that the red button takes. */
async function redShareOf(client: McpClient, tool: string, parameters?: Record<string, unknown>): Promise<number> {
  // Uses `callTool`, since `call` returns the parsed text alone and would lose the picture.
  const { content } = await client.callTool(tool, parameters);
  expect(content).toMatchObject([{ type: 'text' }, { type: 'image', mimeType: 'image/png' }]);
  const png = Buffer.from((content[1] as { data: string }).data, 'base64');
  const pixels = await sharp(png).removeAlpha().raw().toBuffer();
  // Without alpha a pixel takes three bytes, so every third byte is a red one and the byte after
  // it is green. Pixels with red above 200 and green below 60 count, as `#ff0000` does. Of 30000
  // bytes, or 10000 pixels, 1800 such pixels give 0.18.
  return pixels.filter((red, at) => at % 3 === 0 && red > 200 && pixels[at + 1]! < 60).length / (pixels.length / 3);
}

/** A busy machine may refuse a picture, or give one from before the button was painted. */
const expectRedButton = (...screenshot: Parameters<typeof redShareOf>) =>
  expect(async () => expect(await redShareOf(...screenshot)).toBeGreaterThan(0.1)).toPass();

test('an outside client builds a work beside the author, plays it, looks at it, and outlasts a restart', async ({
  page,
  studio,
}) => {
  const dialog = await openMcpDialog(page);
  await dialog.getByRole('button', { name: '统一接入' }).click();
  const json = await readConfiguration(dialog);
  await dialog.getByRole('button', { name: '一键配置到当前作品' }).click();
  await expect(page.getByText('已写入当前作品的 MCP 配置')).toBeVisible();
  const first = join(studio.folder, 'documents/Vantoro Projects/未命名作品');
  expect(JSON.parse(readFileSync(join(first, '.cursor/mcp.json'), 'utf8'))).toEqual(json);
  await page.keyboard.press('Escape');

  const client = await connectMcpClient(json.mcpServers['vantoro-studio']!);
  expect(await client.toolNames()).toContain('vantoro_stage_addEntity');
  await expect(client.call('workspace_openProject', { projectRoot: studio.folder })).rejects.toThrow('不是合法的');
  const { projectRoot } = await client.call<{ projectRoot: string }>('workspace_createProject', { title: '雨夜' });
  const title = page.getByTitle('点击可重命名作品');
  await expect(title).toHaveText('雨夜');
  const composer = page.locator('.agent-composer textarea');
  // Opening the work that is already open must not disturb the author, so the cursor has to stay
  // in the text field.
  await composer.focus();
  await client.call('workspace_openProject', { projectRoot });
  await expect(composer).toBeFocused();
  // Typed with a pause after each key, so that the renaming stretches over the client's calls
  // instead of being done before them.
  const renameByHand = async () => {
    await title.click();
    await page.keyboard.type('雨夜的门\n', { delay: 30 });
  };
  // Both change the same work at the same time, and neither may overwrite the other. The title and
  // the counts are checked after the restart.
  const [{ nodeId, outputId, behindTheDoor }] = await Promise.all([buildFork(client), renameByHand()]);
  await expect(client.call('stage_getStageData', { nodeId: 'none' })).rejects.toThrow('"code":"NODE_NOT_FOUND"');
  await expect(client.call('agent_chat')).rejects.toThrow('领域工具');

  await expect(page.getByText('已写入当前作品的 MCP 配置')).toBeHidden();
  await expectRedButton(client, 'stage_captureScreenshot', { nodeId });

  // Without a second chapter there would be no next one to go on to at the end of the play.
  await client.call('graph_createChapter', { title: '第二夜' });
  // On a busy machine the player takes longer than a call waits.
  const answers = (tool: string, parameters: Record<string, unknown>, answer: Record<string, unknown>) =>
    expect(async () => expect(await client.call(`simulator_${tool}`, parameters)).toMatchObject(answer)).toPass();
  await answers('jumpToScene', { nodeId }, { nodeId });
  await answers('clickStageEntity', { entityId: 'breathe' }, { clicked: true });
  await answers('getState', {}, { variables: { courage: 1 } });
  await expectRedButton(client, 'simulator_captureScreenshot');
  // Comes after `courage` was seen to be 1, as this way is closed before. The scene's id in the
  // event log then proves where the choice led.
  await client.call('simulator_selectOption', { optionId: outputId });
  await expect.poll(async () => JSON.stringify(await client.call('simulator_getEventLog'))).toContain(behindTheDoor);
  expect(await client.call('simulator_selectOption', { optionId: 'invented' })).toMatchObject({ selected: false });

  // A place beyond the end is cut to the length: 99 becomes about 15, give or take half a second.
  expect(await client.call('simulator_seek', { seconds: 99 })).toEqual({ seconds: expect.closeTo(15, 0) });
  await answers('play', {}, { playing: false, buttons: [{ text: '进入下一章' }] });
  // The id of this button isn't known beforehand, so it is read from the state. `chapterIndex`
  // counts from 0, so 1 is the second chapter.
  const { buttons } = await client.call<{ buttons: { id: string }[] }>('simulator_getState');
  await client.call('simulator_clickStageEntity', { entityId: buttons[0]!.id });
  await answers('getState', {}, { chapterIndex: 1 });

  studio.main.kill('SIGTERM');
  await once(studio.main, 'exit');
  expect(existsSync(join(studio.userData, 'runtime/studio-bridge-v2.json'))).toBe(false);
  // The client's server process outlives the studio. It answers calls with a request to start the
  // studio, and offers a reduced list of 7 tools until then.
  await expect(client.call('graph_getChapter')).rejects.toThrow('请让用户先启动 Studio');
  expect(await client.toolNames()).toHaveLength(7);

  // Chromium writes its debugging port into this file. One left from the last run would name a
  // port that is no longer open. `force` allows for the file being gone already.
  rmSync(join(studio.userData, 'browser/DevToolsActivePort'), { force: true });
  await studio.start();
  // The same client is told of the full list again, once, without having to connect anew.
  await expect.poll(client.listChanges).toBe(1);
  expect(await client.call('workspace_openProject', { projectRoot })).toMatchObject({ title: '雨夜的门' });
  expect(await client.call('workspace_getProjectState')).toMatchObject({
    activeChapterStats: { scenesCount: 3, interactionsCount: 1, connectionsCount: 3 },
    globalVariablesCount: 1,
  });
  expect(await client.call('stage_getStageData', { nodeId, view: 'summary' })).toMatchObject({ entityCount: 3 });
  await client.close();
});

test('a signed-in author makes a key, sees it once, and revokes it', async () => {
  const backend = await startDevBackend();
  const studio = await new StudioApp().start({ env: { VTS_API_BASE: backend.url } });
  // This test makes its own studio, because it needs the backend's address at the start. It
  // therefore has to end both itself, also when an expectation fails.
  try {
    const { page } = studio;
    const token = { jwt: 'dev-token', expiresAt: Date.now() / 1000 + 9999, vtsUserId: 'dev-user', nickname: '' };
    // The function runs in the page and can't see the test's variables, so the token is passed as
    // an argument. Its expiry is in seconds, hence the division by 1000.
    await page.evaluate((signedIn) => vantoroDesktop!.setToken(signedIn), token);
    const dialog = await openMcpDialog(page);
    await dialog.getByRole('button', { name: '30 天' }).click();
    await page.getByText('长期', { exact: true }).click();
    await dialog.getByRole('button', { name: '生成密钥' }).click();
    const wholeKey = dialog.getByText(/^vts_ck_.{43}$/);
    await expect(wholeKey).toBeVisible();
    await expect(dialog).toContainText('长期有效 · 尚未使用');
    // The configuration is read after the key was made. `connector` asks anew at each call, so the
    // same running client first reports the account and, after the key is revoked, the error code.
    const client = await connectMcpClient((await readConfiguration(dialog)).mcpServers['vantoro-studio']!);
    const connector = async () => (await client.call<{ connector: object }>('studio_getStatus')).connector;
    expect(await connector()).toMatchObject({ account: { userId: 'dev-user' } });
    await dialog.getByRole('button', { name: '吊销' }).click();
    await page.getByRole('button', { name: '确认', exact: true }).click();
    await expect(dialog).toContainText('尚未生成密钥');
    await expect(wholeKey).toBeHidden();
    expect(await connector()).toMatchObject({ code: 'E_CONNECTOR_KEY_INVALID' });
    await client.close();
  } finally {
    await studio.end();
    await backend.close();
  }
});
