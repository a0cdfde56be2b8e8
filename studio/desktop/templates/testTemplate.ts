// For tests: the template channels of a studio without a browser, against the stand-in backend.
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { startDevBackend } from '../../../tools/dev-backend/server.ts';
import { createProjectServices } from '../project/services.ts';
import { folderWith } from '../project/testFolder.ts';
import { fakeRuntime, FakeWindow } from '../runtime/fakeRuntime.ts';
import { registerTemplateDownloadHandlers, registerTemplateTransferHandlers } from './handlers.ts';

export const STORY: Record<string, string> = Object.fromEntries(
  ['main.json', 'variables.json', 'resources.json', 'interactive.md', 'chapters/01-night.json'].map((path) => [
    path,
    readFileSync(new URL(`../../../samples/lighthouse/${path}`, import.meta.url), 'utf8'),
  ]),
);

export const digestOf = (text: string): string => createHash('sha256').update(text).digest('hex');

export const studioWindow = (): FakeWindow =>
  Object.assign(new FakeWindow(), { address: 'http://studio.localhost/index.html?newWindow=1' });

export async function templateStudio() {
  const backend = await startDevBackend();
  onTestFinished(() => backend.close());
  const runtime = fakeRuntime({ userDataFolder: await folderWith() });
  const project = createProjectServices(runtime);
  registerTemplateTransferHandlers(runtime, project, backend.url);
  registerTemplateDownloadHandlers(runtime, project, backend.url);
  const window = studioWindow();
  const call = <Result = { projectRoot: string }>(channel: string, request: unknown, from = window) =>
    runtime.call(from, `templates:${channel}`, request) as Promise<Result>;

  /** `keys` are the files' places in the storage. */
  function publish(files: Record<string, string>, status: 'approved' | 'pending_review' = 'approved') {
    const keys: Record<string, string> = {};
    const assets = Object.entries(files).map(([relativePath, text]) => {
      keys[relativePath] = backend.templates.keep(digestOf(text), Buffer.from(text));
      return { relativePath, sha256: digestOf(text), size: text.length, contentType: 'image/png' };
    });
    const entries = { ...STORY, 'chapters/spare.json': '{}' };
    return { templateId: backend.templates.add({ title: '雨夜', description: '', entries, assets }, status), keys };
  }

  const drafts = await project.folders.getDraftsDirectory();
  const tasks = join(runtime.app.userDataFolder, 'templates/tasks');
  return { backend, storage: backend.storage, project, window, call, publish, drafts, tasks };
}
