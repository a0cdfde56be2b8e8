/*
 * Floats a panel of fixed size beside a hovered row and shows the file in it, with its name, path
 * and type. The row's bounds and the window's size give the place, and the performance setting
 * `hoverPreview` decides whether there is a panel at all and whether its content may move.
 * `Medium` then chooses between an animation player, a picture, a playing film, a still and an
 * icon. It is keyed by the address, so another file gets a fresh element and the old player or
 * video is discarded.
 */
import { Film } from 'lucide-react';
import { lazy, Suspense } from 'react';
import { createPortal } from 'react-dom';
import { topDialogZIndex } from '#studio/components/dialog/layers.ts';
import { useWindowDocument } from '#studio/components/windowDocument.ts';
import {
  getFileExtension,
  isAnimationAsset,
  isPagFile,
  isStaticImageFile,
  matchesKindExtension,
} from '#studio/state/files/assetKinds.ts';
import { projectAssetUrl } from '#studio/state/files/projectAssetUrl.ts';
import { usePerfState } from '#studio/state/performance/knobs.ts';
import { AssetStill, ROW_STILL_WIDTH, type StillFile, useAssetStill } from './AssetStill.tsx';

/**
 * The players' code is loaded only when a moving animation is first previewed. `lazy` expects a
 * default export, so the named one is wrapped.
 */
const HoverAnimationView = lazy(async () => ({
  default: (await import('./HoverAnimationView.tsx')).HoverAnimationView,
}));

export interface HoverPreviewTarget extends StillFile {
  kind: 'videos' | 'images';
  /** The bounds of the row under the pointer. */
  rect: Pick<DOMRect, 'left' | 'right' | 'top' | 'height'>;
  /** The address of a cloud asset, shown in place of a file of the project. */
  remoteUrl?: string;
}

/**
 * The panel is drawn with exactly this width and height, so its place can be worked out without
 * measuring it.
 */
const WIDTH = 240;
const HEIGHT = 190;
const GAP = 10;
const MARGIN = 12;

/** Returns the preview's place: to the right of the row, or to its left if there is no room on the right. */
function placePreview(
  rect: HoverPreviewTarget['rect'],
  view: { innerWidth: number; innerHeight: number },
): { left: number; top: number } {
  // In a window 1000 wide, a row from 500 to 700 puts the panel at 710, as it ends at 950, within
  // the limit of 988. A row from 560 to 760 would make it end at 1010, so it goes to the left, at
  // 560 - 240 - 10 = 310.
  const right = rect.right + GAP;
  const left = right + WIDTH > view.innerWidth - MARGIN ? Math.max(MARGIN, rect.left - WIDTH - GAP) : right;
  const centred = rect.top + rect.height / 2 - HEIGHT / 2;
  // The panel is centred on the row and then kept inside the window. The outer `Math.max` wins, so
  // in a window too low for the panel its top edge stays visible and the bottom is cut.
  return { left, top: Math.max(MARGIN, Math.min(centred, view.innerHeight - HEIGHT - MARGIN)) };
}

/** Shows the file whose row the pointer rests on. */
export function AssetHoverPreview({ projectRoot, target }: { projectRoot: string; target: HoverPreviewTarget | null }) {
  const { hoverPreview } = usePerfState().knobs;
  // The viewport that is measured and the body that receives the panel must belong to the same
  // window, so both come from this hook and not from the globals.
  const { window: view, document } = useWindowDocument();
  if (!target || hoverPreview === 'off') return null;
  const { name, relativePath, rect, remoteUrl } = target;
  const address = remoteUrl ?? projectAssetUrl(projectRoot, relativePath);
  // In the body, the panel's fixed position and layer don't depend on the row's ancestors. It lets
  // the pointer through, so it can't end the hover that shows it.
  return createPortal(
    <div
      aria-hidden
      className="popover-panel pointer-events-none fixed flex flex-col overflow-hidden"
      style={{
        ...placePreview(rect, view),
        width: WIDTH,
        height: HEIGHT,
        zIndex: Math.max(99999, topDialogZIndex() + 1),
      }}
    >
      <div className="relative flex min-h-0 flex-1 items-center justify-center bg-app">
        <Medium key={address} {...{ projectRoot, target, address }} isMoving={hoverPreview === 'video'} />
      </div>
      <div className="flex-none px-2 py-1.5">
        <div className="truncate font-medium">{name}</div>
        <div className="flex items-center gap-2 text-xs text-muted">
          <span className="min-w-0 flex-1 truncate">{relativePath}</span>
          <span className="studio-badge">{badgeOf(target)}</span>
        </div>
      </div>
    </div>,
    document.body,
  );
}

interface MediumProps {
  projectRoot: string;
  target: HoverPreviewTarget;
  address: string;
  isMoving: boolean;
}

function Medium({ projectRoot, target, address, isMoving }: MediumProps) {
  const { name, relativePath, kind } = target;
  const media = { src: address, draggable: false, className: 'size-full object-contain' };
  // Animations are sorted out first, and without motion they return before the lazy view is
  // rendered, so no player is loaded for them.
  if (isAnimationAsset(name, relativePath)) {
    if (!isMoving) return <StaticMediaPlaceholder name={name} />;
    return (
      <Suspense>
        <HoverAnimationView url={address} isPag={isPagFile(name)} />
      </Suspense>
    );
  }
  // A static picture is never played as a film, even if `kind` says "videos". Otherwise either
  // `kind` or the extension is enough.
  const isVideo = !isStaticImageFile(name) && (kind === 'videos' || matchesKindExtension(name, 'videos'));
  if (!isVideo) return <img alt={name} {...media} />;
  // A still is requested by project root and relative path, not by `remoteUrl`, so a remote film
  // gets the icon.
  if (!isMoving && target.remoteUrl) return <StaticMediaPlaceholder name={name} />;
  if (!isMoving) return <FilmStill projectRoot={projectRoot} target={target} />;
  return <video autoPlay loop muted playsInline {...media} />;
}

function FilmStill({ projectRoot, target }: Pick<MediumProps, 'projectRoot' | 'target'>) {
  const still = useAssetStill(projectRoot, target, ROW_STILL_WIDTH);
  return (
    <AssetStill file={target} still={still}>
      <StaticMediaPlaceholder name={target.name} />
    </AssetStill>
  );
}

function StaticMediaPlaceholder({ name }: { name: string }) {
  return (
    <span title={name} className="text-faint">
      <Film size={28} />
    </span>
  );
}

function badgeOf({ name, relativePath, kind }: HoverPreviewTarget): string {
  // PAG must be tested first, because `Medium` treats PAG files as animation assets too and the
  // next line would label them "LOTTIE".
  if (isPagFile(name)) return 'PAG';
  if (isAnimationAsset(name, relativePath)) return 'LOTTIE';
  return getFileExtension(name).toUpperCase() || (kind === 'videos' ? 'VIDEO' : 'IMG');
}
