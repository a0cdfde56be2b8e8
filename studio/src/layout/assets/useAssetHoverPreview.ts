import { type MouseEvent, useEffect, useRef, useState } from 'react';
import { isAnimationAsset, isStaticImageFile, matchesKindExtension } from '#studio/state/files/assetKinds.ts';
import type { HoverPreviewTarget } from './AssetHoverPreview.tsx';
import type { StillFile } from './AssetStill.tsx';

const SHOW_DELAY_MS = 220;
/** The delay when the pointer goes on to another row while a preview is open. */
const SWITCH_DELAY_MS = 60;
const HIDE_DELAY_MS = 120;

/** Decides when the preview of the file under the pointer opens and closes. */
export function useAssetHoverPreview(suspended = false) {
  const [target, setTarget] = useState<HoverPreviewTarget | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const row = useRef<HTMLElement>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const later = (next: HoverPreviewTarget | null, delay: number) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setTarget(next), delay);
  };
  const cancelHoverPreview = () => {
    clearTimeout(timer.current);
    setTarget(null);
  };
  // A row that is removed under the pointer sends no `mouseleave` event, so its preview is closed here.
  useEffect(() => {
    if (target && !row.current?.isConnected) later(null, 0);
  });
  return {
    hoverTarget: suspended ? null : target,
    cancelHoverPreview,
    onHover: ({ currentTarget }: MouseEvent<HTMLElement>, file: StillFile, remoteUrl?: string) => {
      const { name, relativePath, mediaKind } = file;
      const isVideo = mediaKind !== 'audios' && matchesKindExtension(name, 'videos');
      const isShowable = isVideo || isStaticImageFile(name) || isAnimationAsset(name, relativePath);
      if (suspended || !isShowable) return cancelHoverPreview();
      row.current = currentTarget;
      later(
        {
          ...file,
          remoteUrl,
          rect: currentTarget.getBoundingClientRect(),
          kind: isVideo ? 'videos' : 'images',
        },
        target ? SWITCH_DELAY_MS : SHOW_DELAY_MS,
      );
    },
    onLeave: () => later(null, HIDE_DELAY_MS),
  };
}
