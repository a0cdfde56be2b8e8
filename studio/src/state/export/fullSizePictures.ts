import { logicalAssetPath, type PloqSnapshot, type StageVisualConfig } from '#schema';

/**
 * Lists the pictures that stickers lay out by their pixels: fixed corners, tiles and centred pictures. A build must not
 * make these smaller, or they would look different.
 */
export function collectFullSizePictures({ main, chapters }: Pick<PloqSnapshot, 'main' | 'chapters'>): string[] {
  const found = new Set<string>();
  const visit = (value: unknown) => {
    if (typeof value !== 'object' || value === null) return;
    const { backgroundAssetId, backgroundFit, imageFit, borderAssetId } = value as Partial<StageVisualConfig>;
    const isByPixels = [backgroundFit, imageFit].some((fit) => fit && ['nine_slice', 'repeat', 'center'].includes(fit));
    if (borderAssetId) found.add(logicalAssetPath(borderAssetId));
    if (backgroundAssetId && isByPixels) found.add(logicalAssetPath(backgroundAssetId));
    Object.values(value).forEach(visit);
  };
  visit([main, chapters]);
  return [...found];
}
