/*
 * Takes one cloud draft through three attempts at localization: one that is refused outright, one
 * in which a file fails, and one that succeeds. The stubbed bridge changes a shared marker object,
 * which is also what reading the marker file returns, so each attempt starts from the state that
 * the last one left. Renewals, deletions and events are noted in a single list, which shows their
 * order.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { LocalizeRequest, TemplateDownloadProgress } from '#studio/platform/desktopBridge.ts';
import { type CloudDraftManifest, isCloudDraft, remoteAddressOf, setCloudDraftManifest } from './cloudDrafts.ts';
import { listTasks, removeTasks } from './store.ts';
import { localizeCloudDraft } from './localize.ts';

const remote = (downloadUrl: string) => ({ sha256: '', size: 1, downloadUrl, downloaded: false });

test('a draft is renewed first, shows each file in the download centre, and ends only when nothing is remote', async () => {
  const assets = { 'f/a.mp4': remote('https://storage/a'), 'b.png': remote('file:///etc/passwd') };
  const marker: CloudDraftManifest = { version: 1, templateId: 't', title: '', review: true, assets };
  const did: string[] = [];
  let report: (event: Partial<TemplateDownloadProgress>) => void;
  // Steers the stub: undefined makes the whole call throw, the path of an asset makes that file
  // fail, and any other text lets everything through.
  let refused: string | undefined;
  const templates = {
    onDownloadProgress: (listener: typeof report) => ((report = listener), () => {}),
    async refreshOnline({ ticket64hex = '' }) {
      did.push(`renew ${ticket64hex.length}`);
      return JSON.stringify(Object.assign(marker, { signedAt: Date.now() }));
    },
    async localize({ requestId }: LocalizeRequest) {
      if (!refused) throw new Error('busy');
      // A report for another request, which must not add a row to the list.
      report({ requestId: 'another', assetPath: 'other.png' });
      for (const [assetPath, asset] of Object.entries(assets).filter(([, { downloaded }]) => !downloaded)) {
        asset.downloaded = assetPath !== refused;
        report({ requestId, assetPath });
        if (!asset.downloaded) report({ requestId, assetPath, assetState: 'error', assetError: 'HTTP 403' });
      }
      return { failures: refused in assets ? [{ path: refused, error: 'HTTP 403' }] : [] };
    },
  };
  const project = {
    readTextFile: async () => JSON.stringify(marker),
    deletePath: async (path: string) => did.push(path),
  };
  vi.stubGlobal('vantoroDesktop', { templates, project });
  vi.stubGlobal('fetch', async () => Response.json({ success: true, ticket: 'a'.repeat(64), expiresIn: 1 }));
  vi.stubGlobal('dispatchEvent', ({ type }: Event) => did.push(type));
  const rows = () =>
    listTasks()
      .map(({ label, phase }) => `${label} ${phase}`)
      .toSorted();
  // The list belongs to the page, which earlier test files have used too.
  removeTasks(listTasks());
  onTestFinished(() => {
    removeTasks(listTasks());
    setCloudDraftManifest('/cloud', null);
  });
  // A copy, so the studio learns of downloaded files only by reading the marker again, not through
  // the shared object.
  setCloudDraftManifest('/cloud', structuredClone(marker));
  expect(Object.keys(assets).map((path) => remoteAddressOf('/cloud', path))).toEqual(['https://storage/a', undefined]);

  await expect(localizeCloudDraft('/cloud')).rejects.toThrow('busy');
  refused = 'b.png';
  expect(await localizeCloudDraft('/cloud')).toMatchObject({ fullyLocalized: false, remainingRemote: 1 });
  expect(rows()).toEqual(['a.mp4 done', 'b.png error', '云端草稿素材本地化 error']);
  // Still one renewal after two attempts, because the first one stored a fresh signing time.
  expect(did).toEqual(['renew 64']);

  refused = 'none';
  expect(await localizeCloudDraft('/cloud')).toEqual({ fullyLocalized: true, remainingRemote: 0, failures: [] });
  // The HTTP 403 dropped the signing time, so the third attempt renews again, although the
  // addresses are only moments old. The marker is deleted before the event goes out.
  expect(did.slice(1)).toEqual(['renew 64', '/cloud/vts-remote.json', 'vts:template-draft-created']);
  expect(isCloudDraft('/cloud')).toBe(false);
});
