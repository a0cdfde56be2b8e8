/** The order of the layers, the bottom layer first. */

export type LayerKey = `sticker:${string}` | `text:${string}` | 'draw';
export type LayerMove = 'top' | 'up' | 'down' | 'bottom';

export const createStickerLayerKey = (id: string): LayerKey => `sticker:${id}`;
export const createTextLayerKey = (id: string): LayerKey => `text:${id}`;

export const kindOfKey = (key: LayerKey) => key.split(':', 1)[0] as 'sticker' | 'text' | 'draw';
export const idOfKey = (key: LayerKey): string => key.slice(key.indexOf(':') + 1);

/** Removes deleted layers from the order, and adds new ones on top. Returns the same list if nothing changes. */
export function reconcileEditorLayerOrder(
  order: readonly LayerKey[],
  stickers: readonly { id: string }[],
  texts: readonly { id: string }[],
  hasDrawing: boolean,
): readonly LayerKey[] {
  const present = new Set([
    ...stickers.map(({ id }) => createStickerLayerKey(id)),
    ...texts.map(({ id }) => createTextLayerKey(id)),
  ]);
  if (hasDrawing) present.add('draw');
  const next = [...new Set([...order.filter((key) => present.has(key)), ...present])];
  return next.length === order.length && next.every((key, index) => key === order[index]) ? order : next;
}

/** Moves a layer in the order. Returns the same list if the layer can't move further. */
export function moveEditorLayer<Entry>(order: readonly Entry[], entry: Entry, move: LayerMove): readonly Entry[] {
  const from = order.indexOf(entry);
  const to = { top: order.length - 1, up: from + 1, down: from - 1, bottom: 0 }[move];
  if (from < 0 || to === from || to < 0 || to >= order.length) return order;
  return order.toSpliced(from, 1).toSpliced(to, 0, entry);
}
