/** The picture and text layers over the base image. Each subscribes to its own record, so a drag renders only one. */
import clsx from 'clsx';
import { LoaderCircle, Pencil, Trash2 } from 'lucide-react';
import { type CSSProperties, type PointerEvent, type ReactNode, useState } from 'react';
import { IconButton } from '#studio/components/StudioButton.tsx';
import type { Size } from '#studio/state/images/pictures.ts';
import { InlineTextReplaceCard } from '../ai/InlineTextReplaceCard.tsx';
import { dragLayer } from '../core/gestures.ts';
import { deleteSelection, isLayerSelected } from '../core/layerEdits.ts';
import { isReadOnly } from '../core/state.ts';
import { layerAt } from '../layers/flatten.ts';
import { kindOfKey, type LayerKey } from '../layers/order.ts';
import {
  type PlacedLayer,
  type StickerLayer,
  TEXT_SHADOW_COLOR,
  type TextLayer,
  textMetricsOf,
} from '../layers/records.ts';
import { useEditor, useEditorState, useTexts } from './context.ts';
import { handlePlace } from './CropOverlay.tsx';
import { OrderButtons } from './OrderButtons.tsx';
import { SafeImage } from './SafeImage.tsx';

/**
 * An order of ["b", "a"] renders "a" before "b", but with levels 2 and 1, so "a" is still on top.
 * `toSorted` makes a copy and leaves the order in the edit record untouched.
 */
export function LayerOverlays({ frame }: { frame: Size }) {
  const order = useEditorState(({ edit }) => edit.layerOrder);
  // A read-only editor counts as having no tab, which turns off gestures for all layers.
  const tab = useEditorState((state) => (isReadOnly(state) ? null : state.activeTab));
  // On the text tab every layer can be dragged, on the layers tab only stickers, and elsewhere
  // none.
  const takesGestures = (key: LayerKey) => tab === 'text' || (tab === 'layers' && kindOfKey(key) === 'sticker');
  // The stacking is by z-index, and the DOM order is fixed: an element that moves in the DOM loses pointer and focus.
  return order
    .toSorted()
    .map((key) => (
      <LayerOverlay key={key} layerKey={key} level={order.indexOf(key) + 1} frame={frame} isLive={takesGestures(key)} />
    ));
}

interface OverlayProps<Layer> {
  layerKey: LayerKey;
  layer: Layer;
  level: number;
  frame: Size;
  /** Whether the layer can be dragged. If not, the pointer passes through it. */
  isLive: boolean;
}

function LayerOverlay(props: Omit<OverlayProps<never>, 'layer'>) {
  // Looks up the layer by its key on each change of state. A key for which layerAt finds no layer
  // renders nothing, as does a hidden layer.
  const layer = useEditorState(({ edit }) => layerAt(edit, props.layerKey));
  if (!layer || layer.hidden) return null;
  // Only sticker layers have `src`, which tells the two kinds apart.
  return 'src' in layer ? <StickerOverlay {...props} layer={layer} /> : <TextOverlay {...props} layer={layer} />;
}

/**
 * The percentages give the layer's centre, so the element is moved back by half its own size. CSS
 * applies `translate` before `rotate`, so the shift isn't turned with the layer, and a rotation
 * leaves the centre in place.
 */
const placeOf = ({ xPct, yPct, rotation }: PlacedLayer): CSSProperties => ({
  left: `${xPct}%`,
  top: `${yPct}%`,
  translate: '-50% -50%',
  rotate: `${rotation}deg`,
});

/** Positions of a layer's toolbar or card: beside the layer, or inside it if there is no room around it. */
const BESIDE = {
  above: 'bottom-full mb-9',
  below: 'top-full mt-2',
  belowToolbar: 'top-full mt-12',
  insideTop: 'top-4',
  insideBottom: 'bottom-3',
};

function StickerOverlay({ layerKey, layer, level, frame, isLive }: OverlayProps<StickerLayer>) {
  const editor = useEditor();
  const t = useTexts('image_node.text_panel');
  // The place in the selection, or -1 if the layer isn't selected or can't be dragged now. All
  // selected stickers get handles, but only the one at 0 gets the toolbar and the card, so a
  // selection of several shows one toolbar.
  const rank = useEditorState((state) => (isLive ? state.selectedStickerIds.indexOf(layer.id) : -1));
  const progress = useEditorState((state) => state.replacingProgress[layer.id]);
  const [isCardOpen, setCardOpen] = useState(false);
  // Closes the card once the layer is no longer first in the selection; otherwise it would open
  // again by itself at the next selection. React allows setting a component's own state while
  // rendering, and the condition is false on the repeat, so it can't loop.
  if (isCardOpen && rank !== 0) setCardOpen(false);

  // The height follows from the picture's aspect, not from the frame's height: 25% of a frame 800
  // wide is 200, and with an aspect of 2 the layer is 100 high.
  const width = (layer.widthPct / 100) * frame.width;
  const box = { ...placeOf(layer), width, height: width / layer.aspect };
  // Such a large sticker leaves little room around it, so its toolbar and card go inside, at
  // opposite ends. In a frame 600 high the limit is a height of 420.
  const isTall = layer.widthPct >= 80 || box.height > 0.7 * frame.height;
  // The controls are a sibling with the same box, not a child of the layer, so they don't take
  // part in its `zIndex`. The opacity is set on the image alone, which keeps the progress badge
  // fully visible.
  return (
    <>
      <div className="image-layer" style={{ ...box, zIndex: level }}>
        <SafeImage
          className={clsx('size-full', isLive && 'is-live')}
          crossOrigin="anonymous"
          keepsFormer
          src={layer.src}
          style={{ opacity: progress ? 0.6 : layer.opacity, scale: layer.mirrored ? '-1 1' : undefined }}
          onPointerDown={(press) => dragLayer(editor, press, layerKey, 'move')}
          onDoubleClick={() => setCardOpen(true)}
        />
        {progress && (
          <div className="image-ripple" title={`${t('replacing', '生成替换中…')} ${progress}`}>
            <span className="image-badge gap-1 bg-app/85">
              <LoaderCircle size={12} className="animate-spin" />
              {progress}
            </span>
          </div>
        )}
      </div>
      {rank >= 0 && (
        <div className="image-controls is-selection" style={box}>
          <Handles layerKey={layerKey} corners={['nw', 'ne', 'sw', 'se']} />
          {rank === 0 && (
            <LayerToolbar layerKey={layerKey} place={isTall ? 'insideBottom' : layer.yPct > 75 ? 'above' : 'below'}>
              <IconButton
                className={clsx(isCardOpen && 'text-accent')}
                label={t('modify_text', '修改文字')}
                aria-pressed={isCardOpen}
                onClick={() => setCardOpen(!isCardOpen)}
              >
                <Pencil />
              </IconButton>
            </LayerToolbar>
          )}
          {isCardOpen && (
            <InlineTextReplaceCard
              layer={layer}
              className={BESIDE[isTall ? 'insideTop' : layer.yPct < 40 ? 'belowToolbar' : 'above']}
              onClose={() => setCardOpen(false)}
            />
          )}
        </div>
      )}
    </>
  );
}

function TextOverlay({ layerKey, layer, level, frame, isLive }: OverlayProps<TextLayer>) {
  const editor = useEditor();
  // A selected layer loses its controls while it can't be dragged, without being deselected.
  const isSelected = useEditorState((state) => isLive && isLayerSelected(state, layerKey));
  // Measured against the frame's width, so the text grows and shrinks with the preview.
  const { size, font, outline, shadowDrop, shadowBlur } = textMetricsOf(layer, frame.width);
  // The same content goes into the visible text and the invisible copy below, so the two keep the
  // same size, also when the text is empty.
  const content = layer.content || ' ';
  const look = {
    font,
    color: layer.color,
    opacity: layer.opacity,
    WebkitTextStroke: outline > 0 ? `${outline}px ${layer.strokeColor}` : undefined,
    textShadow: layer.shadow ? `0 ${shadowDrop}px ${shadowBlur}px ${TEXT_SHADOW_COLOR}` : undefined,
  };
  // Compares the letter size, since the height of the laid-out text isn't known here. In a frame
  // 600 high, letters above 300 put the toolbar inside.
  const place = size > 0.5 * frame.height ? 'insideBottom' : layer.yPct > 75 ? 'above' : 'below';
  // The size of the text is known only to the browser, so the controls contain an invisible copy
  // in the same font. It takes up the space of the real text and thereby puts the handles at its
  // corners. Only the real text gets the layer's opacity.
  return (
    <>
      <div
        className={clsx('image-layer image-text', isLive && 'is-live')}
        style={{ ...placeOf(layer), ...look, zIndex: level }}
        onPointerDown={(press) => dragLayer(editor, press, layerKey, 'move')}
      >
        {content}
      </div>
      {isSelected && (
        <div className="image-controls is-selection" style={placeOf(layer)}>
          <div className="image-text invisible" style={{ font }}>
            {content}
          </div>
          <Handles layerKey={layerKey} corners={['se']} />
          <LayerToolbar layerKey={layerKey} place={place} />
        </div>
      )}
    </>
  );
}

function Handles({ layerKey, corners }: { layerKey: LayerKey; corners: ('nw' | 'ne' | 'sw' | 'se')[] }) {
  const editor = useEditor();
  // Returns a handler for the given mode, so every corner scales and the separate handle rotates,
  // all through the same dragLayer as moving.
  const drag = (mode: 'scale' | 'rotate') => (press: PointerEvent) => dragLayer(editor, press, layerKey, mode);
  return (
    <>
      <span className="image-rotate-handle" onPointerDown={drag('rotate')} />
      {corners.map((corner) => (
        <span key={corner} className="image-scale-handle" style={handlePlace(corner)} onPointerDown={drag('scale')} />
      ))}
    </>
  );
}

interface LayerToolbarProps {
  layerKey: LayerKey;
  /**
   * Tied to the keys of BESIDE, so a new position needs only an entry there.
   */
  place: keyof typeof BESIDE;
  children?: ReactNode;
}

function LayerToolbar({ layerKey, place, children }: LayerToolbarProps) {
  const editor = useEditor();
  const label = useTexts('image_node.layers_panel')('delete', '删除');
  // Presses stop here because the image area clears the selection on a press. The toolbar would
  // then vanish before the click arrives. The order buttons act on `layerKey`, but deleting acts
  // on the whole selection, including other selected layers.
  return (
    <div
      className={clsx('image-float left-1/2 flex -translate-x-1/2 items-center p-0.5', BESIDE[place])}
      onPointerDown={(press) => press.stopPropagation()}
    >
      {children}
      <OrderButtons layerKey={layerKey} withShortcuts />
      <i className="mx-0.5 h-4 w-px bg-line-strong" />
      <IconButton className="text-err" label={`${label} (Delete)`} onClick={() => deleteSelection(editor)}>
        <Trash2 />
      </IconButton>
    </div>
  );
}
