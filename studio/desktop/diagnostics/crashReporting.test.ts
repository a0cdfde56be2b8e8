/*
 * Runs CrashReporting against a real HTTP server on the loopback address and a temporary user data
 * folder. The status that a test hands to setUp decides the fate of its reports: 200 and 413
 * settle them, while 503 and 429 leave them in the folder. The tests then compare the requests
 * that the server collected with the files that remain.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { CrashReporting, MAX_QUEUED_REPORTS } from './crashReporting.ts';

interface Upload {
  authorization?: string;
  report: Record<string, unknown>;
}

async function setUp(status: number) {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const uploads: Upload[] = [];
  const backend = createServer((request, response) => {
    const chunks: Buffer[] = [];
    request
      .on('data', (chunk: Buffer) => chunks.push(chunk))
      .on('end', () => {
        const report = JSON.parse(Buffer.concat(chunks).toString()) as Record<string, unknown>;
        uploads.push({ authorization: request.headers.authorization, report });
        response.writeHead(status).end();
      });
  });
  // Port 0 makes the system pick a free port, which apiBase reads back afterwards. That is why
  // listening has to be awaited first, and why one test can hold two setups at once.
  await new Promise<void>((resolve) => backend.listen(0, '127.0.0.1', resolve));
  const userDataFolder = await mkdtemp(join(tmpdir(), 'crash-'));
  onTestFinished(async () => {
    backend.close();
    await rm(userDataFolder, { recursive: true });
  });
  // heldToken reads this variable on each call, so signIn changes what later reports see without a
  // new CrashReporting.
  let token: { jwt: string; vtsUserId: string; nickname?: string } | null = null;
  const crashes = new CrashReporting({
    userDataFolder,
    apiBase: `http://127.0.0.1:${(backend.address() as AddressInfo).port}`,
    appVersion: '1.2.3',
    isPackaged: false,
    engineVersion: () => 'engine 1',
    gpuFeatureStatus: () => ({}),
    heldToken: () => token,
    hardware: {
      // The probe fails and the cache is empty, so these reports are built with a null hardware
      // profile.
      getHardwareProfile: () => Promise.reject(new Error('no probe')),
      getCachedHardwareProfileSync: () => null,
    },
  });
  const queued = () => readdir(crashes.folder);
  const signIn = () => void (token = { jwt: 'secret', vtsUserId: '7', nickname: '阿雨' });
  return { crashes, uploads, queued, signIn };
}

test('a report names the user, carries the page’s last context and goes when the backend took it', async () => {
  const { crashes, uploads, queued, signIn } = await setUp(200);
  await crashes.reportCrash({ kind: 'gpu-process-gone', exitCode: 9 });
  signIn();
  crashes.keepPageContext({ breadcrumbs: ['last'] });
  await crashes.reportCrash({ kind: 'renderer-error', detail: { line: 3, arch: 'mine' } });

  // The same instance sends without a header before signIn and with one after it, because the
  // token is looked up for each upload.
  expect(uploads.map((one) => one.authorization)).toEqual([undefined, 'Bearer secret']);
  expect(uploads[0]?.report).toMatchObject({ exitCode: 9, userLabel: '', detail: { renderer: {} } });
  // The page sent arch "mine", but the machine's own facts are spread over the page's detail and
  // win. The page's line has no rival and stays.
  expect(uploads[1]?.report).toMatchObject({
    userLabel: '阿雨(7)',
    detail: { line: 3, arch: process.arch, renderer: { breadcrumbs: ['last'] } },
  });
  expect(JSON.stringify(uploads[1]?.report)).not.toContain('secret');
  expect(await queued()).toEqual([]);
});

test('a report stays queued while the backend is busy and is dropped when it is refused', async () => {
  const busy = await setUp(503);
  await busy.crashes.reportCrash({ kind: 'renderer-error' });
  expect(await busy.queued()).toHaveLength(1);
  // 413 is a 4xx status other than 429, so sending again is pointless and the file goes.
  const refusing = await setUp(413);
  await refusing.crashes.reportCrash({ kind: 'renderer-error' });
  expect(await refusing.queued()).toEqual([]);
});

test('the next start sends at most 50 reports and drops what cannot be read', async () => {
  const { crashes, uploads, queued } = await setUp(429);
  await mkdir(crashes.folder);
  // This makes 56 files with padded names, so that name order is number order. The first 6 listed
  // are surplus and go unsent. Of the other 50, number 55 is broken JSON and is deleted, which
  // leaves 49 uploads. The answer 429 keeps those 49 queued.
  for (let i = 0; i < MAX_QUEUED_REPORTS + 6; i++) {
    await writeFile(join(crashes.folder, `${String(i).padStart(2, '0')}.json`), i === 55 ? '{' : '{"kind":"old"}');
  }
  await crashes.flushCrashQueue();
  expect(uploads).toHaveLength(49);
  expect(await queued()).toHaveLength(49);
});

test('page reports need a kind and cannot set an exit code', async () => {
  const { crashes, queued } = await setUp(503);
  expect([null, [], {}, { kind: '' }].map((input) => crashes.acceptPageReport(input))).toEqual(Array(4).fill(false));
  expect(crashes.acceptPageReport({ kind: 'renderer-error', exitCode: 1 })).toBe(true);
  // acceptPageReport returns before the file exists, so the folder is polled until the name shows
  // up.
  const [name] = await vi.waitFor(async () => {
    const names = await queued();
    expect(names).toHaveLength(1);
    return names;
  });
  expect(JSON.parse(await readFile(join(crashes.folder, name!), 'utf8'))).not.toHaveProperty('exitCode');
});
