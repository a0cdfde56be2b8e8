/** Adds, changes, orders and deletes the layers of an open editor. */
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
import { type Frame, reframed } from '../layers/reframe.ts';
import type { ImageEditor } from './ImageEditor.ts';
import { type EditorState, frameOf, NOTHING_BEING_DRAWN, UNTOUCHED } from './state.ts';

/** Adds picture layers. `placedIn` is their frame, if the picture may have been cropped or turned since. */
export function appendStickerLayers(
  editor: ImageEditor,
  added: readonly StickerLayer[],
  select: 'last' | 'all' | 'none' = 'last',
  placedIn?: Frame,
): void {
  // Without this return, an empty list would clear the current selection and still make a change.
  if (added.length === 0) return;
  // `reframed` works on a whole edit, so the new layers are wrapped in an otherwise untouched one,
  // converted from their old frame to the current one, and taken out again.
  const layers = placedIn
    ? reframed({ ...UNTOUCHED, stickerLayers: added }, placedIn, frameOf(editor.state)).stickerLayers
    : added;
  const selected = select === 'all' ? layers : layers.slice(-1);
  // An empty patch leaves the current selection alone, whereas an empty list of ids would clear
  // it.
  const selection = select === 'none' ? {} : selectionOfStickers(selected.map(({ id }) => id));
  // The function form appends to the layers present when the change is made, so layers added
  // during an asynchronous import are not overwritten.
  editor.change(({ stickerLayers }) => ({ stickerLayers: [...stickerLayers, ...layers] }), selection);
}

/**
 * Only the last of the new texts gets selected, since the state holds a single text id. An empty
 * list changes nothing.
 */
export function appendTextLayers(editor: ImageEditor, layers: readonly TextLayer[]): void {
  const last = layers.at(-1);
  if (last) editor.change(({ textLayers }) => ({ textLayers: [...textLayers, ...layers] }), selectionOfText(last.id));
}

export const updateSticker = (editor: ImageEditor, id: string, patch: Partial<StickerLayer>): void =>
  editor.change(({ stickerLayers }) => ({ stickerLayers: patchLayer(stickerLayers, id, patch) }));

export function updateText(editor: ImageEditor, id: string, patch: Partial<TextLayer>): void {
  // Patches without content, such as a new size or position, skip the cleaning. So does an empty
  // string, which passes through unchanged.
  const clean = patch.content ? { ...patch, content: sanitizeImageEditorTextInput(patch.content) } : patch;
  editor.change(({ textLayers }) => ({ textLayers: patchLayer(textLayers, id, clean) }));
}

/**
 * Takes only fields that both kinds of layer share, so callers such as `dragLayer` need not know
 * the kind when they move or rotate.
 */
export const updateLayer = (editor: ImageEditor, key: LayerKey, patch: Partial<PlacedLayer>): void =>
  (kindOfKey(key) === 'text' ? updateText : updateSticker)(editor, idOfKey(key), patch);

/** Selecting a text deselects all pictures, and the other way round. Otherwise Delete could remove the wrong layer. */
const selectionOfText = (selectedTextId: string) => ({ selectedTextId, selectedStickerIds: [] });
const selectionOfStickers = (selectedStickerIds: string[]) => ({ selectedStickerIds, selectedTextId: null });

/**
 * Replaces the whole selection, also when several pictures were selected.
 */
export function selectLayer(editor: ImageEditor, key: LayerKey): void {
  const id = idOfKey(key);
  editor.set(kindOfKey(key) === 'text' ? selectionOfText(id) : selectionOfStickers([id]));
}

export const clearSelection = (editor: ImageEditor): void =>
  editor.set({ selectedStickerIds: [], selectedTextId: null });

export const isLayerSelected = (state: EditorState, key: LayerKey): boolean =>
  kindOfKey(key) === 'text' ? state.selectedTextId === idOfKey(key) : state.selectedStickerIds.includes(idOfKey(key));

/** The selected layers. The keys that change the order move the first one. */
export function selectedLayerKeys({ selectedStickerIds, selectedTextId }: EditorState): LayerKey[] {
  // At most one kind is selected at a time, so returning the text alone loses no picture.
  return selectedTextId ? [createTextLayerKey(selectedTextId)] : selectedStickerIds.map(createStickerLayerKey);
}

/**
 * Only `layerOrder` changes; the lists of pictures and texts keep their own order.
 */
export const moveLayer = (editor: ImageEditor, key: LayerKey, move: LayerMove): void =>
  editor.change(({ layerOrder }) => ({ layerOrder: moveEditorLayer(layerOrder, key, move) }));

/**
 * The drawing is a single layer, so its key removes everything drawn at once, along with a stroke,
 * shape or label in progress. If nothing is drawn yet, the edit gets an empty patch.
 */
export function deleteLayer(editor: ImageEditor, key: LayerKey): void {
  if (key !== 'draw') deleteLayers(editor, [key]);
  else editor.change((edit) => (hasDrawing(edit) ? EMPTY_DRAWING : {}), NOTHING_BEING_DRAWN);
}

export const deleteSelection = (editor: ImageEditor): void => deleteLayers(editor, selectedLayerKeys(editor.state));

/** Deletes layers. If none is left and nothing is drawn, the background is shown again. */
function deleteLayers(editor: ImageEditor, keys: readonly LayerKey[]): void {
  const ids = keys.map(idOfKey);
  // The ids are compared with both lists, so pictures and texts can be deleted in one change.
  const isOther = ({ id }: PlacedLayer) => !ids.includes(id);
  editor.change((edit) => {
    const [stickerLayers, textLayers] = [edit.stickerLayers.filter(isOther), edit.textLayers.filter(isOther)];
    const isEmpty = stickerLayers.length + textLayers.length === 0 && !hasDrawing(edit);
    // Deleting the last picture with no text or drawing left turns `bgHidden` from true to false,
    // so the canvas is not left blank. A background that is already shown stays shown.
    return { stickerLayers, textLayers, bgHidden: edit.bgHidden && !isEmpty };
  });
}
