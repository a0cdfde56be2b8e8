import clsx from 'clsx';
import { Clapperboard, Pencil } from 'lucide-react';
import { type DragEvent, useEffect, useMemo, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { SEVERAL_MIME } from '#studio/layout/assets/assetDrag.ts';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import { dropOnCanvas, readDroppedAssets } from './droppedAssets.ts';
import type { LiveCanvas } from './liveCanvas.ts';

export type DragZone = 'none' | 'canvas' | 'node';

const ASSET_DRAG_TYPES = ['text/vts-asset-id', SEVERAL_MIME, 'text/vts-cloud-asset', 'Files'];

/** Some drags leave the window without an event, so one that has been silent for this long counts as over. */
const DRAG_STALE_MS = 400;
const STALE_CHECK_MS = 150;

const isAssetDrag = ({ dataTransfer }: Pick<globalThis.DragEvent, 'dataTransfer'>): boolean =>
  ASSET_DRAG_TYPES.some((type) => dataTransfer?.types.includes(type));

/** Makes scenes of media that are dropped on the canvas. */
export function useCanvasAssetDrop(canvas: LiveCanvas) {
  const [zones] = useState(() => createZoneTracking());
  const dragZone = useSignalStore(zones.zone);
  const isDragging = dragZone !== 'none';
  useEffect(() => (isDragging ? zones.watchForEnd() : undefined), [isDragging, zones]);

  const dragHandlers = useMemo(
    () => ({
      onDragOver: (event: DragEvent) => {
        if (!isAssetDrag(event)) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'copy';
      },
      onDrop: (event: DragEvent) => {
        const assets = readDroppedAssets(event.dataTransfer);
        if (!assets) return;
        event.preventDefault();
        event.stopPropagation();
        void dropOnCanvas(canvas, assets, { x: event.clientX, y: event.clientY });
      },
    }),
    [canvas],
  );
  return { dragZone, dropZoneRef: zones.dropZoneRef, dragHandlers };
}

/** Tracks whether a dragged asset is over a card or the bare canvas. Cards stop drag events, hence the capture. */
function createZoneTracking() {
  const zone = createSignalStore<DragZone>('none');
  let lastActivity = 0;
  const end = () => zone.set('none');
  const follow = (event: globalThis.DragEvent) => {
    if (!isAssetDrag(event)) return;
    lastActivity = performance.now();
    // A card takes only one of the work's assets, so several dragged together go to the canvas.
    const isForCard = !event.dataTransfer?.types.includes(SEVERAL_MIME);
    zone.set(isForCard && (event.target as Element).closest('[data-asset-drop-node]') ? 'node' : 'canvas');
  };

  return {
    zone,
    dropZoneRef: (element: HTMLElement | null) => {
      if (!element) return undefined;
      const attached = new AbortController();
      const options = { capture: true, signal: attached.signal };
      element.addEventListener('dragenter', follow, options);
      element.addEventListener('dragover', follow, options);
      // Takes the focus from the list that the asset came from, so that the next keys reach the canvas.
      element.addEventListener('drop', () => (document.activeElement as HTMLElement | null)?.blur(), options);
      element.addEventListener(
        'dragleave',
        (event) => !element.contains(event.relatedTarget as Node) && end(),
        options,
      );
      return () => attached.abort();
    },
    watchForEnd: () => {
      const watching = new AbortController();
      const { signal } = watching;
      for (const type of ['dragend', 'drop', 'blur']) window.addEventListener(type, end, { capture: true, signal });
      window.addEventListener('keydown', ({ key }) => key === 'Escape' && end(), { signal });
      const timer = setInterval(() => performance.now() - lastActivity > DRAG_STALE_MS && end(), STALE_CHECK_MS);
      return () => {
        watching.abort();
        clearInterval(timer);
      };
    },
  };
}

/** Says during a drag what dropping the asset here would do. */
export function AssetDropHintOverlay({ zone }: { zone: DragZone }) {
  const { t } = useLanguage();
  if (zone === 'none') return null;
  const [Icon, text] =
    zone === 'node'
      ? [Pencil, t('canvas.drop.on_node', '松手赋值给该节点')]
      : [Clapperboard, t('canvas.drop.on_canvas', '松手在落点生成场景节点')];
  return (
    <div className={clsx('canvas-drop-hint', `is-${zone}`)}>
      <span className="canvas-drop-hint__label">
        <Icon size={16} />
        {text}
      </span>
    </div>
  );
}
