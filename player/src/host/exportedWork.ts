import { type HostTarget, resolveHostProfile } from '#core';
import { ingestPloqEntries, type LoadingScreenBootstrap, type PloqSnapshot, setLocalPathResolver } from '#schema';
import { type BootSplash, DEFAULT_SPLASH } from '../shell/bootSplash.ts';
import { setLanguage } from '../shell/texts.ts';
import { exportedFiles, type MediaIndex } from './assetAddresses.ts';
import { insist, isCutOff } from './insist.ts';
import type { IntentService } from './intentService.ts';

interface Bundle extends PloqSnapshot {
  exportOptions?: { target?: string; language?: string; hasAppConfig?: boolean };
}

export interface ExportedWork {
  snapshot: PloqSnapshot;
  target: HostTarget;
  intentService: IntentService | undefined;
  index: MediaIndex;
}

export const readSplash = (): Promise<BootSplash> => readOr('boot-splash.json', DEFAULT_SPLASH);
export const readLoadingScreen = (): Promise<LoadingScreenBootstrap | null> => readOr('loading-screen.json', null);

/** Only a package whose author has bound a billing key may ask the backend. */
async function readIntentService(): Promise<IntentService | undefined> {
  const { apiBase, projectKey, authorUserId } = await readOr<Partial<IntentService>>('app-config.json', {});
  return apiBase && projectKey ? { apiBase, projectKey, authorUserId } : undefined;
}

export async function readExportedWork(): Promise<ExportedWork> {
  const [index, bundle] = await Promise.all([
    readJson<MediaIndex>('index.json'),
    readJson<Bundle>('bundle.json').catch(readArchive),
  ]);
  setLocalPathResolver(exportedFiles(index));
  const target = resolveHostProfile(bundle.exportOptions?.target ?? '')?.target ?? 'standalone-web';
  setLanguage(bundle.exportOptions?.language);
  const intentService = bundle.exportOptions?.hasAppConfig ? await readIntentService() : undefined;
  return { snapshot: bundle, target, intentService, index };
}

/** Loads the page anew when its server has another export than the one with this index. False: it is still the same. */
export async function renewPage(index: MediaIndex): Promise<boolean> {
  // On a silent line the index might be awaited for ever.
  if (await isCutOff()) return false;
  const now = await readOr('index.json', index);
  if (JSON.stringify(now) === JSON.stringify(index)) return false;
  location.reload();
  return true;
}

/** The work as its author's file holds it, for a bundle that did not arrive whole. */
async function readArchive(reason: Error): Promise<Bundle> {
  console.warn(reason.message);
  const [{ strFromU8, unzipSync }, answer] = await Promise.all([
    import('fflate'),
    fetch('./bundle.ploq', { cache: 'no-cache' }),
  ]);
  if (!answer.ok) throw reason;
  const files = unzipSync(new Uint8Array(await answer.arrayBuffer()), {
    filter: ({ name }) => /\.(json|md)$/.test(name),
  });
  const texts = Object.entries(files).map(([name, bytes]) => [name, strFromU8(bytes)]);
  return ingestPloqEntries(Object.fromEntries(texts));
}

async function readJson<T>(name: string): Promise<T> {
  const unreadable = (status: number) => new Error(`无法读取 ${name}（${status}）`);
  const [status, text] = await insist(async () => {
    // Without this, browsers may mix cached files of an older export with new ones.
    const answer = await fetch(`./${name}`, { cache: 'no-cache' });
    if (answer.status >= 500) throw unreadable(answer.status);
    return [answer.status, await answer.text()] as const;
  });
  if (status >= 400) throw unreadable(status);
  return JSON.parse(text) as T;
}

/** Files that an export may go without. A server may answer a missing one with its front page. */
const readOr = <T>(name: string, absent: T): Promise<T> => readJson<T>(name).catch(() => absent);
