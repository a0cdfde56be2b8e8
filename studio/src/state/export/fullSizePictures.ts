import { type InteractionLayout, logicalAssetPath, type PloqSnapshot, type StageVisualConfig } from '#schema';

/**
 * Lists the pictures that stickers and themes lay out by their pixels: fixed corners, tiles and centred pictures. A
 * build must not make these smaller, or they would look different.
 */
export function collectFullSizePictures({ main, chapters }: Pick<PloqSnapshot, 'main' | 'chapters'>): string[] {
  const found = new Set<string>();
  const visit = (value: unknown) => {
    if (typeof value !== 'object' || value === null) return;
    const look = value as Partial<StageVisualConfig & InteractionLayout>;
    const fits = [look.backgroundFit, look.imageFit, look.optionBgFit];
    const isByPixels = fits.some((fit) => fit && ['nine_slice', 'repeat', 'center'].includes(fit));
    const background = isByPixels && (look.backgroundAssetId || look.optionBackgroundImage);
    for (const picture of [background, look.borderAssetId, look.optionBorderImage])
      if (picture) found.add(logicalAssetPath(picture));
    Object.values(value).forEach(visit);
  };
  visit([main, chapters]);
  return [...found];
}
