/** The copied style, to be pasted onto other stickers. The whole page shares it; the system's clipboard isn't used. */
import type { StageEntity, StageTransform, StageVisualConfig } from '#schema';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import { walkAssetIdFields } from '#studio/state/export/assetReferences.ts';
import { pathFollowers } from '#studio/state/files/pathFollowers.ts';
import { followReference } from '#studio/state/files/renamedPaths.ts';

export interface StickerStyle {
  sourceType: StageEntity['type'];
  /** The look without the text, which stays the sticker's own. */
  visual: Partial<StageVisualConfig>;
  size: Omit<StageTransform, 'x' | 'y'>;
}

const clipboard = createSignalStore<StickerStyle | null>(null);
pathFollowers.add((_, changes) =>
  clipboard.set((style) => walkAssetIdFields(style, (file) => followReference(file, changes))),
);

export const getStickerFormatClipboard = clipboard.get;
export const setStickerFormatClipboard = (style: StickerStyle | null): void => clipboard.set(style);
export const useStickerFormatClipboard = (): StickerStyle | null => useSignalStore(clipboard);

export function canPasteStickerStyle(style: StickerStyle | null, target: Pick<StageEntity, 'type'>): boolean {
  return style?.sourceType === target.type;
}
