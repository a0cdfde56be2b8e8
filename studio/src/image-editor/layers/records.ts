/** Picture and text layers over the base image. Their positions are those of their centres, in percent of the image. */
import { translate } from '#studio/i18n/language.tsx';
import { randomDigits } from '#studio/state/edits/ids.ts';

export interface PlacedLayer {
  id: string;
  xPct: number;
  yPct: number;
  /** Degrees clockwise. */
  rotation: number;
  opacity: number;
  hidden?: boolean;
}

export interface StickerLayer extends PlacedLayer {
  src: string;
  /** Where the picture came from. Absent while only the page's memory has the picture. */
  source?: 'upload' | 'ai-layer';
  sourceTaskId?: string;
  name?: string;
  detectedText?: string;
  widthPct: number;
  /** The layer's width divided by its height. */
  aspect: number;
  /** Whether the picture is flipped horizontally, before it is rotated. */
  mirrored?: boolean;
}

export interface TextLayer extends PlacedLayer {
  content: string;
  /** In percent of the shown picture's width. */
  fontSizePct: number;
  fontFamily: string;
  color: string;
  bold: boolean;
  italic: boolean;
  /** Empty for no outline. */
  strokeColor: string;
  strokeWidth: number;
  shadow: boolean;
}

export const createLayerId = (kind: string): string => `${kind}-${Date.now()}-${randomDigits(6)}`;

const CENTRED = { xPct: 50, yPct: 50, rotation: 0, opacity: 1 };

export const createSticker = (src: string, aspect: number): StickerLayer => ({
  id: createLayerId('sticker'),
  src,
  ...CENTRED,
  widthPct: 30,
  aspect: aspect > 0 ? aspect : 1,
});

export const FONT_FAMILIES = [
  { key: 'font_system', label: '系统默认', value: 'system-ui, -apple-system, sans-serif' },
  { key: 'font_hei', label: '黑体', value: '"PingFang SC", "Microsoft YaHei", sans-serif' },
  { key: 'font_song', label: '宋体', value: '"Songti SC", SimSun, serif' },
  { key: 'font_kai', label: '楷体', value: 'KaiTi, "STKaiti", serif' },
  { key: 'font_serif', label: '英文衬线', value: 'Georgia, "Times New Roman", serif' },
  { key: 'font_monospace', label: '英文等宽', value: '"JetBrains Mono", Consolas, monospace' },
] as const;

/** The first name in a CSS font list, without quotes. */
export const firstFontOf = (fontFamily: string): string => fontFamily.split(',', 1)[0]!.replace(/["']/g, '').trim();

export const createText = (): TextLayer => ({
  id: createLayerId('text'),
  content: translate('canvas.imageNode.layerUtils.doubleClickToEditText', '在左侧编辑文字'),
  ...CENTRED,
  fontSizePct: 6,
  fontFamily: FONT_FAMILIES[0].value,
  color: '#ffffff',
  bold: true,
  italic: false,
  strokeColor: '#000000',
  strokeWidth: 2,
  shadow: true,
});

export const MAX_IMAGE_EDITOR_TEXT_LENGTH = 500;

/** Removes control and zero-width characters from a line. Spaces at its ends stay, since the author may be typing. */
export const sanitizeImageEditorTextInput = (text: string): string =>
  text.replace(/\p{Cc}|[\u200b-\u200d]|\ufeff/gu, '').slice(0, MAX_IMAGE_EDITOR_TEXT_LENGTH);

export const TEXT_SHADOW_COLOR = 'rgba(0,0,0,0.6)';

/** The measures of a text in pixels, on a surface of this width. The preview and the saved file both use them. */
export function textMetricsOf(layer: TextLayer, surfaceWidth: number) {
  const size = (layer.fontSizePct / 100) * surfaceWidth;
  return {
    size,
    font: `${layer.italic ? 'italic' : 'normal'} ${layer.bold ? 700 : 400} ${size}px ${layer.fontFamily}`,
    outline: layer.strokeColor ? (layer.strokeWidth / 50) * size : 0,
    shadowDrop: 0.04 * size,
    shadowBlur: 0.08 * size,
  };
}

const indexes = new WeakMap<readonly PlacedLayer[], Map<string, PlacedLayer>>();

/** Finds a layer by id. The list is indexed once, since every layer's view searches it after each change. */
export function findLayer<Layer extends PlacedLayer>(layers: readonly Layer[], id: string | null): Layer | undefined {
  if (!indexes.has(layers)) indexes.set(layers, new Map(layers.map((layer) => [layer.id, layer])));
  return id === null ? undefined : (indexes.get(layers)!.get(id) as Layer | undefined);
}

/** Changes a layer. Returns the same list if the layer doesn't exist or already has these values. */
export function patchLayer<Layer extends { id: string }>(
  layers: readonly Layer[],
  id: string,
  patch: Partial<Layer>,
): readonly Layer[] {
  const index = layers.findIndex((layer) => layer.id === id);
  const layer = layers[index];
  if (!layer || (Object.keys(patch) as (keyof Layer)[]).every((name) => patch[name] === layer[name])) return layers;
  return layers.with(index, { ...layer, ...patch });
}
