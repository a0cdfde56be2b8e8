import { type HostTarget, resolveHostProfile } from '#core';
import { type LoadingScreenBootstrap, type PloqSnapshot, setLocalPathResolver } from '#schema';
import { type BootSplash, DEFAULT_SPLASH } from '../shell/bootSplash.ts';
import { setLanguage } from '../shell/texts.ts';
import { exportedFiles, type MediaIndex } from './assetAddresses.ts';
import { fetchWhole } from './insist.ts';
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

/** The longest wait for the splash's settings, and for the check whether there is a newer export. */
const ANSWER_MS = 5000;

/** Reads the settings of the splash. After 5 s without them, the default splash appears. */
export const readSplash = (): Promise<BootSplash> =>
  Promise.race([
    readOr('boot-splash.json', DEFAULT_SPLASH),
    new Promise<BootSplash>((resolve) => setTimeout(resolve, ANSWER_MS, DEFAULT_SPLASH)),
  ]);
export const readLoadingScreen = (): Promise<LoadingScreenBootstrap | null> => readOr('loading-screen.json', null);

/** Reads how to reach the backend, which only a package with a bound billing key may ask. */
async function readIntentService(): Promise<IntentService | undefined> {
  const { apiBase, projectKey, authorUserId } = await readOr<Partial<IntentService>>('app-config.json', {});
  return apiBase && projectKey ? { apiBase, projectKey, authorUserId } : undefined;
}

export async function readExportedWork(): Promise<ExportedWork> {
  const [index, bundle] = await Promise.all([
    readJson<MediaIndex>('index.json'),
    readJson<Bundle>('bundle.json').catch(async (reason: Error): Promise<Bundle> => {
      console.warn(reason.message);
      return (await import('./archive.ts')).readArchive(reason);
    }),
  ]);
  setLocalPathResolver(exportedFiles(index));
  const target = resolveHostProfile(bundle.exportOptions?.target ?? '')?.target ?? 'standalone-web';
  setLanguage(bundle.exportOptions?.language);
  const intentService = bundle.exportOptions?.hasAppConfig ? await readIntentService() : undefined;
  return { snapshot: bundle, target, intentService, index };
}

/** Whether the server now has another export than the one that this index belongs to. */
export async function isOutdated(index: MediaIndex): Promise<boolean> {
  const signal = AbortSignal.timeout(ANSWER_MS);
  const read = async (address: string) => {
    const answer = await fetch(address, { cache: 'no-cache', signal });
    return answer.ok ? answer.text() : Promise.reject(answer);
  };
  try {
    const [page, list] = await Promise.all([read(location.href), read('./index.json')]);
    // A changed player has scripts with other names.
    const script = document.querySelector('script[type=module][src]')!.getAttribute('src')!;
    return !page.includes(script) || JSON.stringify(JSON.parse(list)) !== JSON.stringify(index);
  } catch {
    // The server is out of reach, or the export is just being replaced.
    return false;
  }
}

async function readJson<T>(name: string): Promise<T> {
  // Without `no-cache`, browsers may mix cached files of an older export with new ones.
  const { status, body } = await fetchWhole(`./${name}`, 'no-cache');
  if (status >= 400) throw new Error(`无法读取 ${name}（${status}）`);
  return JSON.parse(await body.text()) as T;
}

/** Reads an optional file. If it is missing, a server may answer with its front page, which isn't JSON. */
const readOr = <T>(name: string, absent: T): Promise<T> => readJson<T>(name).catch(() => absent);
