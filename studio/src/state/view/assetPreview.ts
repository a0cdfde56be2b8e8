/*
 * Carries preview requests over a window event and works out whether the asset is shown from the
 * project or from its address.
 */
import { logicalAssetPath } from '#schema';
import { translate } from '#studio/i18n/language.tsx';

export const OPEN_ASSET_PREVIEW_EVENT = 'vts:open-asset-preview';

export interface AssetPreviewRequest {
  assetId?: string | undefined;
  url: string;
}

export type AssetPreviewTarget =
  | { mode: 'local'; relativePath: string }
  | { mode: 'remote'; name: string; url: string };

/** Asks the workbench to show an asset in the preview tab. */
export function openAssetPreview(request: AssetPreviewRequest): void {
  // Does nothing where there is no window.
  globalThis.window?.dispatchEvent(new CustomEvent(OPEN_ASSET_PREVIEW_EVENT, { detail: request }));
}

const DIRECT = /^(?:https?|blob|data):/i;

export function resolveAssetPreviewTarget({ assetId, url }: AssetPreviewRequest): AssetPreviewTarget | null {
  const address = url.trim();
  if (!address) return null;
  // An address with one of these schemes wins over the asset id, which then serves only as the
  // name.
  if (assetId && !DIRECT.test(address)) {
    return { mode: 'local', relativePath: logicalAssetPath(assetId).replace(/^[\\/]+/, '') };
  }
  return {
    mode: 'remote',
    name: assetId || fileNameOf(address) || translate('canvas.asset', '预览素材'),
    url: address,
  };
}

function fileNameOf(address: string): string {
  // The query is cut off before the slashes are split: "img/a%20b.png?v=1/2" gives "a b.png".
  const name = address.split(/[?#]/, 1)[0]!.split('/').at(-1)!;
  try {
    return decodeURIComponent(name);
  } catch {
    // A malformed escape, as in "50%.png", makes decoding throw, so the raw name is used.
    return name;
  }
}
