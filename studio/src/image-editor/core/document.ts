/** The layer document keeps a picture's image layers between openings, and whether the background is hidden. */
import { z } from 'zod';
import { clamp } from '#core';
import type { Layers } from '../layers/flatten.ts';
import { createStickerLayerKey, idOfKey, kindOfKey } from '../layers/order.ts';
import type { StickerLayer } from '../layers/records.ts';
import { STICKER_TRANSFORM_BOUNDS } from '../layers/transforms.ts';

export interface DocumentContent {
  backgroundHidden: boolean;
  layers: readonly StickerLayer[];
  /** Layer ids, bottom first. */
  layerOrder: readonly string[];
}

export interface ImageEditorDocument extends DocumentContent {
  /** Rises with each write. */
  revision: number;
  changeId: string;
  updatedAt: number;
}

export const isStableImageEditorAssetUrl = (url: string): boolean => /^(?:https?|vantoro-local):\/\//i.test(url);

export const isPersistableEditorLayer = ({ source, src }: StickerLayer): boolean =>
  source !== undefined && isStableImageEditorAssetUrl(src);

type KeptEdit = Pick<Layers, 'stickerLayers' | 'layerOrder'> & { bgHidden: boolean };

/** The part of the edit that the document keeps. Null if no layer can be kept. */
export function contentOf({ stickerLayers, layerOrder, bgHidden }: KeptEdit): DocumentContent | null {
  const layers = stickerLayers.filter(isPersistableEditorLayer);
  const ids = layerOrder.filter((key) => kindOfKey(key) === 'sticker').map(idOfKey);
  return layers.length > 0 ? { backgroundHidden: bgHidden, layers, layerOrder: orderOf(layers, ids) } : null;
}

export const editOf = ({ layers, layerOrder, backgroundHidden }: DocumentContent): KeptEdit => ({
  stickerLayers: layers,
  layerOrder: layerOrder.map(createStickerLayerKey),
  bgHidden: backgroundHidden,
});

/** Orders the layer ids: the listed ones first, then the others. No id comes twice. */
function orderOf(layers: readonly StickerLayer[], listed: readonly unknown[]): string[] {
  const ids = layers.map(({ id }) => id);
  return [...new Set([...listed.filter((id): id is string => ids.includes(id as string)), ...ids])];
}

const within = (least: number, most: number) => z.number().transform((value) => clamp(value, least, most));
const isTrue = z.boolean().catch(false);
const optionalText = z.string().optional().catch(undefined);

/** Unknown fields are kept. */
const LayerSchema = z.looseObject({
  id: z.string().min(1),
  src: z.string().refine(isStableImageEditorAssetUrl),
  source: z.enum(['upload', 'ai-layer']),
  xPct: within(0, 100),
  yPct: within(0, 100),
  widthPct: within(STICKER_TRANSFORM_BOUNDS.minScale, STICKER_TRANSFORM_BOUNDS.maxScale),
  rotation: z.number(),
  opacity: within(0, 1),
  aspect: z.number().transform((aspect) => (aspect > 0 ? aspect : 1)),
  hidden: isTrue,
  mirrored: z.boolean().optional().catch(undefined),
  name: optionalText,
  detectedText: optionalText,
});

const DocumentSchema = z.object({
  version: z.literal(1),
  backgroundHidden: isTrue,
  layers: z.array(z.unknown()),
  layerOrder: z.array(z.unknown()).catch([]),
  revision: within(0, Infinity).transform(Math.floor).catch(0),
  changeId: z.string().catch(''),
  updatedAt: z.number().catch(0),
});

/** Checks a stored document. Invalid layers are dropped. Null if none is left. */
export function normalizeImageEditorDocument(value: unknown): ImageEditorDocument | null {
  const stored = DocumentSchema.safeParse(value).data;
  if (!stored) return null;
  const valid = stored.layers.flatMap((layer) => LayerSchema.safeParse(layer).data ?? []);
  const layers = valid.filter(({ id }, index) => valid.findIndex((other) => other.id === id) === index);
  if (layers.length === 0) return null;
  const { backgroundHidden, revision, updatedAt } = stored;
  const changeId = stored.changeId || `legacy-${revision}-${updatedAt}`;
  return { backgroundHidden, layers, layerOrder: orderOf(layers, stored.layerOrder), revision, changeId, updatedAt };
}
