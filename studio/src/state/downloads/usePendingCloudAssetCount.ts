import { useSyncExternalStore } from 'react';
import { isCloudDraft, listPendingCloudAssets, subscribeCloudDraftManifests } from './cloudDrafts.ts';

/** Null for a project that is no cloud draft. */
export const usePendingCloudAssetCount = (projectRoot: string): number | null =>
  useSyncExternalStore(subscribeCloudDraftManifests, () =>
    isCloudDraft(projectRoot) ? listPendingCloudAssets(projectRoot).length : null,
  );
