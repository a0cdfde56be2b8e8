import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge, type LocalizeResult } from '#studio/platform/desktopBridge.ts';
import {
  announceTemplateDraft,
  CLOUD_DRAFT_MARKER,
  isFullyLocalized,
  listPendingCloudAssets,
  refreshCloudSignaturesIfNeeded,
  registerMarker,
  setCloudDraftManifest,
} from './cloudDrafts.ts';
import { trackTemplateAssets } from './templateAssets.ts';

export interface Localization extends Pick<LocalizeResult, 'failures'> {
  fullyLocalized: boolean;
  remainingRemote: number;
}

/**
 * Downloads a cloud draft's media. Once all are local, the draft becomes an ordinary work. Story files don't change.
 */
export async function localizeCloudDraft(projectRoot: string, onlyPaths?: string[]): Promise<Localization> {
  const localize = globalThis.vantoroDesktop?.templates.localize;
  if (!localize) throw new Error('Template localize bridge unavailable');
  // A window can run only one transfer, so the renewal of the addresses must end before the download begins.
  await refreshCloudSignaturesIfNeeded(projectRoot);
  const requestId = crypto.randomUUID();
  const batch = {
    batchId: `template-localize:${projectRoot}:${requestId}`,
    requestId,
    fallbackLabel: translate('welcomeTemplates.localizeBatch', '云端草稿素材本地化'),
    attachResultRelativePath: true,
  };
  const { failures } = await trackTemplateAssets(batch, () =>
    localize({ projectRoot, requestId, ...(onlyPaths && { onlyPaths }) }),
  );

  const markerPath = `${projectRoot}/${CLOUD_DRAFT_MARKER}`;
  const manifest = registerMarker(projectRoot, await getProjectBridge().readTextFile(markerPath));
  const fullyLocalized = isFullyLocalized(manifest);
  if (fullyLocalized) {
    await getProjectBridge().deletePath(markerPath);
    setCloudDraftManifest(projectRoot, null);
    announceTemplateDraft();
  } else if (failures.some(({ error }) => error.includes('HTTP 403'))) {
    // An address has probably expired. Without `signedAt`, the next try renews the addresses first.
    setCloudDraftManifest(projectRoot, { ...manifest, signedAt: undefined });
  }
  return { fullyLocalized, remainingRemote: listPendingCloudAssets(projectRoot).length, failures };
}
