/** Adding, changing, ordering and removing the layers of an open editor. */
import { EMPTY_DRAWING, hasDrawing } from '../layers/drawing.ts';
import {
  createStickerLayerKey,
  createTextLayerKey,
  idOfKey,
  kindOfKey,
  type LayerKey,
  type LayerMove,
  moveEditorLayer,
} from '../layers/order.ts';
import {
  patchLayer,
  type PlacedLayer,
  sanitizeImageEditorTextInput,
  type StickerLayer,
  type TextLayer,
} from '../layers/records.ts';
import type { ImageEditor } from './ImageEditor.ts';
import { type EditorState, NOTHING_BEING_DRAWN } from './state.ts';

export function appendStickerLayers(
  editor: ImageEditor,
  layers: readonly StickerLayer[],
  select: 'last' | 'all' | 'none' = 'last',
): void {
  if (layers.length === 0) return;
  const selectedStickerIds = (select === 'all' ? layers : layers.slice(-1)).map(({ id }) => id);
  const selection = select === 'none' ? {} : { selectedStickerIds };
  editor.change(({ stickerLayers }) => ({ stickerLayers: [...stickerLayers, ...layers] }), selection);
}

export function appendTextLayers(editor: ImageEditor, layers: readonly TextLayer[]): void {
  const last = layers.at(-1);
  if (last) editor.change(({ textLayers }) => ({ textLayers: [...textLayers, ...layers] }), selectionOfText(last.id));
}

export const updateSticker = (editor: ImageEditor, id: string, patch: Partial<StickerLayer>): void =>
  editor.change(({ stickerLayers }) => ({ stickerLayers: patchLayer(stickerLayers, id, patch) }));

export function updateText(editor: ImageEditor, id: string, patch: Partial<TextLayer>): void {
  const clean = patch.content ? { ...patch, content: sanitizeImageEditorTextInput(patch.content) } : patch;
  editor.change(({ textLayers }) => ({ textLayers: patchLayer(textLayers, id, clean) }));
}

export const updateLayer = (editor: ImageEditor, key: LayerKey, patch: Partial<PlacedLayer>): void =>
  (kindOfKey(key) === 'text' ? updateText : updateSticker)(editor, idOfKey(key), patch);

/** The keys act on a selected picture first, so choosing a text lets go of it: Delete must not take the wrong layer. */
const selectionOfText = (selectedTextId: string) => ({ selectedTextId, selectedStickerIds: [] });

export function selectLayer(editor: ImageEditor, key: LayerKey): void {
  const id = idOfKey(key);
  editor.set(kindOfKey(key) === 'text' ? selectionOfText(id) : { selectedStickerIds: [id] });
}

export const clearSelection = (editor: ImageEditor): void =>
  editor.set({ selectedStickerIds: [], selectedTextId: null });

export const isLayerSelected = (state: EditorState, key: LayerKey): boolean =>
  kindOfKey(key) === 'text' ? state.selectedTextId === idOfKey(key) : state.selectedStickerIds.includes(idOfKey(key));

export function activeLayerKey({ selectedStickerIds: [stickerId], selectedTextId }: EditorState): LayerKey | undefined {
  if (stickerId) return createStickerLayerKey(stickerId);
  return selectedTextId ? createTextLayerKey(selectedTextId) : undefined;
}

export const moveLayer = (editor: ImageEditor, key: LayerKey, move: LayerMove): void =>
  editor.change(({ layerOrder }) => ({ layerOrder: moveEditorLayer(layerOrder, key, move) }));

export function deleteLayer(editor: ImageEditor, key: LayerKey): void {
  const isOther = ({ id }: PlacedLayer) => id !== idOfKey(key);
  const { edit } = editor.state;
  if (key === 'draw') editor.change(hasDrawing(edit) ? EMPTY_DRAWING : {}, NOTHING_BEING_DRAWN);
  else if (kindOfKey(key) === 'text') editor.change({ textLayers: edit.textLayers.filter(isOther) });
  else editor.change({ stickerLayers: edit.stickerLayers.filter(isOther) });
}
