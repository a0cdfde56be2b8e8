import { existsSync, statSync } from 'node:fs';
import { symlink } from 'node:fs/promises';
import { request } from 'node:http';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { OTHER_ACCOUNT_KEY } from '../../../tools/dev-backend/connectorKeys.ts';
import { DEV_TOKEN, startDevBackend } from '../../../tools/dev-backend/server.ts';
import { DesktopTokens } from '../backend/token.ts';
import { readTextFile } from '../project/projectFs.ts';
import { createProjectServices } from '../project/services.ts';
import { filesIn, folderWith } from '../project/testFolder.ts';
import { fakeRuntime, FakeWindow } from '../runtime/fakeRuntime.ts';
import { type LaunchEntry, writeProjectConfig } from './clientFiles.ts';
import { ConnectorKeys } from './connectorKeys.ts';
import { readRuntimeInfo, runtimeFilePath } from './runtimeFile.ts';
import { McpBridgeServerManager } from './server.ts';

async function startBridge() {
  vi.spyOn(console, 'log').mockImplementation(() => undefined);
  const backend = await startDevBackend();
  const runtime = fakeRuntime({ userDataFolder: await folderWith() });
  const tokens = new DesktopTokens(runtime.app.userDataFolder, runtime.secrets, { apiBase: backend.url, argv: [] });
  const window = new FakeWindow();
  const windows = {
    lastFocusedWindow: window,
    allWindows: new Set([window]),
    whenReady: (_: unknown, action: () => void) => action(),
  };
  const bridge = new McpBridgeServerManager({
    runtime,
    windows,
    tokens,
    keys: new ConnectorKeys(tokens, backend.url),
    recent: { getRecentProjectEntries: async () => [] },
    open: { pathOf: async (folder) => resolve(folder) },
    serverScriptPath: '/studio/mcp.mjs',
  });
  await Promise.all([bridge.start(), bridge.start()]);
  onTestFinished(() => bridge.stop().then(() => backend.close()));
  const file = runtimeFilePath(runtime.app.userDataFolder);
  const { port, token } = readRuntimeInfo(file)!;

  /** Without a body it is a GET. */
  const ask = (path: string, body?: unknown, headers: Record<string, string> = { 'X-Vantoro-Bridge-Token': token }) =>
    new Promise<Record<string, unknown>>((resolve, reject) => {
      const method = body === undefined ? 'GET' : 'POST';
      request({ host: '127.0.0.1', port, path, method, headers, agent: false }, (response) => {
        void response.toArray().then((chunks: Buffer[]) => {
          resolve({ ...(JSON.parse(Buffer.concat(chunks).toString()) as object), http: response.statusCode });
        });
      })
        .on('error', reject)
        .end(typeof body === 'string' ? body : JSON.stringify(body));
    });
  const nextRequest = () =>
    new Promise<Record<string, unknown>>((resolve) => window.once('sent', (_, payload) => resolve(payload)));
  const signIn = () =>
    tokens.setCurrentToken({
      jwt: DEV_TOKEN,
      expiresAt: Date.now() / 1000 + 9999,
      vtsUserId: 'dev-user',
      nickname: '',
    });
  const reply = (answer: object, from = window) => runtime.post(from, 'vts:mcp-response', answer);
  return { backend, bridge, tokens, window, windows, file, port, token, ask, nextRequest, reply, signIn };
}

test('no web page and no program without the token is let in', async () => {
  const { ask, bridge, window, token, port, file } = await startBridge();
  const withToken = { Authorization: `bearer ${token}` };
  const cases: [path: string, headers: Record<string, string>, status: number][] = [
    ['/api/workspace/state', withToken, 200],
    ['/health', {}, 200],
    ['/health', { Host: `localhost:${port}` }, 200],
    ['/api/workspace/state', {}, 401],
    ['/api/workspace/state', { 'X-Vantoro-Bridge-Token': token.replace(/.$/, 'x') }, 401],
    ['/health?x', {}, 401],
    ['/health', { Origin: 'https://example.com' }, 403],
    ['/health', { Host: `rebound.example:${port}` }, 403],
    ['/api/workspace/state', { ...withToken, Origin: 'null' }, 403],
  ];
  const answers = await Promise.all(cases.map(([path, headers]) => ask(path, undefined, headers)));
  expect(answers.map(({ http }) => http)).toEqual(cases.map(([, , status]) => status));
  expect(process.platform === 'win32' ? 0o600 : statSync(file).mode & 0o777).toBe(0o600);
  bridge.workspaces.setProject(window, '/works/rain', '雨');
  expect(await ask('/health', undefined, withToken)).toMatchObject({ workspace: { title: '雨' } });
  expect(await ask('/health', undefined, {})).not.toHaveProperty('workspace');
});

test('a key lends its account to a signed-out studio; that of another account, or an unchecked one, opens nothing', async () => {
  const { ask, backend, tokens, signIn } = await startBridge();
  const withKey = (key: string) => ask('/api/status', undefined, { 'X-Vantoro-Connector-Key': key });
  const created = await fetch(`${backend.url}/api/connector/keys`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${DEV_TOKEN}`, 'Content-Type': 'application/json' },
    body: '{"expiresInDays":0}',
  });
  const { key } = (await created.json()) as { key: string };

  const [status] = await Promise.all([withKey(key), withKey(key)]);
  expect(status.data).toMatchObject({ studio: { authenticated: true, authSource: 'connector_key' } });
  expect(JSON.stringify(status)).not.toContain(key);
  expect(backend.calls.filter(({ path }) => path.endsWith('/resolve'))).toHaveLength(1);
  expect(await ask('/api/status', undefined, {})).toMatchObject({ http: 401, code: 'E_BRIDGE_UNAUTHORIZED' });

  await tokens.clearCurrentToken();
  expect(await withKey(OTHER_ACCOUNT_KEY)).toMatchObject({ http: 200 });
  await signIn();
  expect(await withKey(OTHER_ACCOUNT_KEY)).toMatchObject({ http: 401, code: 'E_CONNECTOR_KEY_INVALID' });
  await backend.close();
  expect(await withKey(key)).toMatchObject({ http: 401, code: 'E_CONNECTOR_KEY_UNVERIFIED' });
});

test('says what a request lacks', async () => {
  const { ask, bridge, window, signIn } = await startBridge();
  expect(await ask('/api/call-core-api', '{')).toMatchObject({ http: 400, error: '无效的 JSON 请求体' });
  expect(await ask('/api/call-core-api', {})).toMatchObject({ http: 400, error: '缺少 apiId 参数' });
  expect(await ask('/api/call-core-api', { apiId: 'a.b' })).toMatchObject({ http: 409 });
  expect(await ask('/api/project/state')).toMatchObject({
    http: 409,
    nextAction: { tool: 'vantoro_projects_listRecent' },
  });
  expect(await ask('/api/agent/chat', {})).toMatchObject({ http: 200, code: 'E_PAID_FEATURE_ACCOUNT_REQUIRED' });
  expect(await ask('/api/auth/wait-login', { timeoutMs: 1 })).toMatchObject({ data: { timedOut: true } });
  await signIn();
  bridge.workspaces.setProject(window, '/works/rain', '雨');
  expect(await ask('/api/agent/chat', {})).toMatchObject({ http: 400, error: '缺少 message 参数' });
  expect(await ask('/api/agent/nothing')).toMatchObject({ http: 404 });
  expect(await ask('/api/agent/task', { prompt: '写', timeoutSeconds: -5 })).toMatchObject({
    http: 500,
    error: '调用渲染进程超时 (1000ms): vts:mcp-agent-task',
  });
});

test('a call is answered by the window that was asked alone, and fails when that reloads or closes, or the bridge stops', async () => {
  const { ask, bridge, window, windows, nextRequest, reply, file } = await startBridge();
  bridge.workspaces.setProject(window, '/works/rain', '雨');
  const params = { text: '雨夜'.repeat(100_000) };
  const call = ask('/api/call-core-api', { apiId: 'docs.write', params });
  const { callId, ...asked } = await nextRequest();
  expect(asked).toMatchObject({ apiId: 'docs.write', params });
  reply({ callId, success: true, data: 'forged' }, new FakeWindow());
  reply({ callId, success: false, error: '没有', code: 'NODE_NOT_FOUND' });
  expect(await call).toMatchObject({ http: 500, success: false, error: '没有', code: 'NODE_NOT_FOUND' });

  const unheard = ask('/api/tools');
  await nextRequest();
  window.emit('page-left');
  expect((await unheard).error).toContain('重新载入');
  expect(await ask('/api/workspace/state')).toMatchObject({ data: { status: 'home', projectRoot: null } });

  const orphaned = ask('/api/tools');
  await nextRequest();
  await window.destroy();
  expect(await orphaned).toMatchObject({ error: 'Studio 渲染窗口不可用或已销毁' });

  windows.lastFocusedWindow = new FakeWindow();
  const cutShort = ask('/api/tools');
  await expect.poll(() => windows.lastFocusedWindow.sent).toHaveLength(1);
  void bridge.stop();
  expect(existsSync(file)).toBe(false);
  expect(await cutShort).toMatchObject({ error: 'Bridge 服务正在关闭' });
});

test('a window opens one work at a time, and its status afterwards is its own wherever the focus went', async () => {
  const { ask, bridge, window, windows, nextRequest, reply } = await startBridge();
  const creating = ask('/api/projects/create', {});
  const { callId, title } = await nextRequest();
  expect(title).toBe('未命名作品');
  expect(await ask('/api/projects/open', { projectRoot: '/a' })).toMatchObject({ error: '作品正在打开，请稍后重试' });
  windows.lastFocusedWindow = new FakeWindow();
  const root = await folderWith();
  bridge.workspaces.setProject(window, root, '雨');
  reply({ callId, success: true, data: {} });
  await creating;
  expect(await ask('/api/projects/open', { projectRoot: root })).toMatchObject({
    error: expect.stringContaining('请用户切换到那个窗口'),
  });
  expect(window.did).toEqual(['show']);
  windows.lastFocusedWindow = window;
  expect((await ask('/api/projects/open', { projectRoot: `${root}/` })).data).toEqual({
    status: 'ready',
    projectRoot: root,
    title: '雨',
    revision: 1,
  });
});

test('a client keeps what it takes the open work for, also over a restart, until it asks', async () => {
  const { ask, bridge, window, nextRequest, reply } = await startBridge();
  const open = (title: string) => bridge.workspaces.setProject(window, `/${title}`, title, title);
  open('午夜列车');
  const known = async (path: string, knownWork?: object) => (await ask(path, { knownWork })).knownWork;
  const train = { projectRoot: '/午夜列车', title: '午夜列车', workKey: '午夜列车', chapterIds: ['a'] };
  expect(await known('/api/status', train)).toEqual(train);
  open('别的作品');
  expect(await known('/api/projects/list', train)).toEqual(train);
  expect(await known('/api/status', train)).toEqual({
    projectRoot: '/别的作品',
    title: '别的作品',
    workKey: '别的作品',
  });

  const call = ask('/api/call-core-api', { apiId: 'a.b', knownWork: train });
  const { callId, ...request } = await nextRequest();
  expect(request).toMatchObject({ knownWork: train, isWhole: false });
  reply({ callId, success: true, data: { data: 1, knownWork: { title: '别的作品' } } });
  expect(await call).toMatchObject({ data: 1, knownWork: { title: '别的作品' } });

  // A program that keeps nothing means the open work. A connector from before an update only seems to be one.
  const old = { 'X-Vantoro-Bridge-Token': bridge.getBridgeInfo().token!, 'X-Vantoro-Client': 'a' };
  const openOne = { projectRoot: '/别的作品', title: '别的作品', workKey: '别的作品' };
  for (const [headers, meant] of [[undefined, openOne] as const, [old, null] as const]) {
    const asked = ask('/api/call-core-api', { apiId: 'a.b' }, headers);
    const request = await nextRequest();
    expect(request).toMatchObject({ knownWork: meant, isWhole: meant === openOne });
    reply({ callId: request.callId, success: true, data: {} });
    await asked;
  }
});

const ENTRY: LaunchEntry = { command: '/node', args: ['/mcp.mjs'], env: {} };

async function writeInto(files: Record<string, string>, prepare?: (root: string) => Promise<void>) {
  const root = await folderWith({ '.HV/project.json': '{}', ...files });
  await prepare?.(root);
  const { guard } = createProjectServices(fakeRuntime({ userDataFolder: await folderWith() }));
  return {
    result: await writeProjectConfig(root, ENTRY, guard),
    read: (file: string) => readTextFile(join(root, file)),
  };
}

test('client files keep their other servers; one that can’t take the entry stays as it is, and is named', async () => {
  const old = { inputs: [], servers: { 'vantoro-studio': { type: 'stdio' }, other: { command: 'x' } } };
  for (const broken of ['// mine\n{}', '[]', '{"mcpServers":[]}']) {
    const { result, read } = await writeInto({ '.cursor/mcp.json': broken, '.vscode/mcp.json': JSON.stringify(old) });
    expect(result).toMatchObject({ success: true, files: ['.vscode/mcp.json'] });
    expect(result.warning).toContain('.cursor/mcp.json');
    expect(await read('.cursor/mcp.json')).toBe(broken);
    const merged = { ...old, servers: { ...old.servers, 'vantoro-studio': ENTRY } };
    expect(await read('.vscode/mcp.json')).toBe(JSON.stringify(merged, null, 2));
  }
});

test('client files are not written through a link that leads out of the work', async () => {
  const outside = await folderWith();
  const { result } = await writeInto({}, (root) => symlink(outside, join(root, '.cursor'), 'junction'));
  expect([result.files, await filesIn(outside)]).toEqual([['.vscode/mcp.json'], {}]);
});
