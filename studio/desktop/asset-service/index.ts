import type { AnsweredAddresses } from '../answeredAddresses.ts';
import { storageAddresses } from '../backend/objectStorage.ts';
import type { WriteGuard } from '../project/writeGuard.ts';
import type { DesktopRuntime, DesktopWindow } from '../runtime/index.ts';
import { CloudAssetDownloads } from './download.ts';
import { AssetServiceKeys } from './keys.ts';
import { InFlight, requestWithCanvasAssetKey } from './requests.ts';
import { Turns } from './turns.ts';

export function registerAssetServiceHandlers(
  { app, channels, secrets, system }: DesktopRuntime,
  guard: WriteGuard,
  answered: AnsweredAddresses,
  leadToStorage = storageAddresses(app),
): void {
  const keys = new AssetServiceKeys(app.userDataFolder, secrets);
  const requests = new InFlight();
  const downloads = new CloudAssetDownloads(keys, guard, leadToStorage);
  const turns = new WeakMap<DesktopWindow, Turns>();
  const turnsOf = (window: DesktopWindow) => turns.get(window) ?? turns.set(window, new Turns()).get(window)!;
  channels.handle('canvasAssetKeys:list', () => keys.listCanvasAssetKeys());
  channels.handle('canvasAssetKeys:add', (_, input) => keys.addCanvasAssetKey(input ?? {}));
  channels.handle('canvasAssetKeys:change', (_, input) => keys.changeCanvasAssetKey(input ?? {}));
  channels.handle('canvasAssetKeys:update', (_, input) => keys.updateCanvasAssetKey(input ?? {}));
  channels.handle('canvasAssetKeys:remove', (_, id) => keys.removeCanvasAssetKey(id));
  channels.handle('canvasAssetKeys:copy', async (_, id) =>
    system.writeClipboard((await keys.resolveCanvasAssetKeyAuth(id)).secret),
  );
  channels.handle('canvasAssetKeys:request', async (_, input) => {
    const answer = await requestWithCanvasAssetKey(keys, requests, input ?? {});
    answered.learn(answer.bodyText);
    return answer;
  });
  channels.handle('canvasAssetKeys:abort', (_, requestId) => requests.abort(requestId));
  channels.handle('canvasAssetKeys:download', (from, input) =>
    downloads.downloadCloudAsset(input ?? {}, turnsOf(from), (progress) => {
      if (!from.isDestroyed) from.send('canvasAssetKeys:downloadProgress', progress);
    }),
  );
  channels.handle('canvasAssetKeys:abortDownload', (_, requestId) => downloads.abortCloudAssetDownload(requestId));
}
