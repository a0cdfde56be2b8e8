/** An open picture with its edit. It lives outside React. Views subscribe to the parts that they show. */
import { createSignalStore, type SignalStore } from '#studio/platform/signalStore.ts';
import { decodePicture, type Picture } from '#studio/state/images/pictures.ts';
import { hasDrawing } from '../layers/drawing.ts';
import { reconcileEditorLayerOrder } from '../layers/order.ts';
import { findLayer } from '../layers/records.ts';
import { createImageBlobCache } from '../layers/sourceCache.ts';
import { BurstHistory } from './history.ts';
import { type EditorHistorySnapshot, type EditorState, NOTHING_BEING_DRAWN } from './state.ts';

export interface ImageFile {
  projectRoot: string;
  relativePath: string;
}

type Change<Record> = Partial<Record> | ((latest: Record) => Partial<Record>);

export class ImageEditor {
  readonly #store: SignalStore<EditorState>;
  readonly #history = new BurstHistory<EditorHistorySnapshot>();
  readonly #life = new AbortController();
  readonly #objectUrls = new Set<string>();

  /** Aborted when the editor closes, so that running tasks drop their results. */
  readonly signal = this.#life.signal;
  readonly fetchImageAsBlob = createImageBlobCache(this.signal);
  readonly subscribe: SignalStore<EditorState>['subscribe'];

  constructor(
    /** Replaced when the picture is renamed or moved. */
    public file: ImageFile,
    initial: EditorState,
  ) {
    this.#store = createSignalStore(initial);
    this.subscribe = this.#store.subscribe;
  }

  get state(): EditorState {
    return this.#store.get();
  }

  /** Changes the state without an undo step. */
  set(change: Change<EditorState>): void {
    if (!this.signal.aborted) this.#store.set((state) => merged(state, change));
  }

  /** Changes the edit, which undo can take back. `along` is other state that changes at the same time. */
  change(change: Change<EditorHistorySnapshot>, along: Partial<EditorState> = {}): void {
    const before = this.state.edit;
    const next = merged(before, change);
    if (next === before) return this.set(along);
    this.#history.record(before);
    const { stickerLayers, textLayers } = next;
    const layerOrder = reconcileEditorLayerOrder(next.layerOrder, stickerLayers, textLayers, hasDrawing(next));
    this.#show({ ...next, layerOrder }, along);
  }

  /** Changes the edit without an undo step. The change also applies to all states that undo and redo can restore. */
  amend(
    change: (edit: EditorHistorySnapshot) => Partial<EditorHistorySnapshot>,
    along: Partial<EditorState> = {},
  ): void {
    const amended = (edit: EditorHistorySnapshot) => merged(edit, change);
    this.#history.rewrite(amended);
    this.set(({ edit }) => ({ ...along, edit: amended(edit) }));
  }

  stepEditHistory(direction: 'undo' | 'redo'): void {
    this.#show(this.#history[direction](this.state.edit), NOTHING_BEING_DRAWN);
  }

  get isDragging(): boolean {
    return this.#history.isDragging;
  }

  beginDrag(): void {
    this.#history.beginDrag();
  }

  endDrag(): void {
    this.#history.endDrag();
  }

  /** Restores the edit from before the drag, and sets other state with it. */
  takeBackDrag(along: Partial<EditorState>): void {
    this.#show(this.#history.takeBackDrag(this.state.edit), along);
  }

  /** Shows an edit. Layers that no longer exist are removed from the selection. */
  #show(edit: EditorHistorySnapshot, along: Partial<EditorState>): void {
    const { selectedStickerIds, selectedTextId } = { ...this.state, ...along };
    const present = selectedStickerIds.filter((id) => findLayer(edit.stickerLayers, id));
    this.set({
      ...along,
      edit,
      canUndoEdit: this.#history.canUndo,
      canRedoEdit: this.#history.canRedo,
      selectedStickerIds: present.length === selectedStickerIds.length ? selectedStickerIds : present,
      selectedTextId: findLayer(edit.textLayers, selectedTextId)?.id ?? null,
    });
  }

  async loadPicture(url: string, failure?: string): Promise<Picture> {
    return decodePicture(await this.fetchImageAsBlob(url), failure);
  }

  /** Creates an object URL, which is valid until it is released or the editor closes. */
  hold(blob: Blob): string {
    this.signal.throwIfAborted();
    const url = URL.createObjectURL(blob);
    this.#objectUrls.add(url);
    return url;
  }

  release(url: string): void {
    if (this.#objectUrls.delete(url)) URL.revokeObjectURL(url);
  }

  dispose(): void {
    this.#life.abort();
    for (const url of this.#objectUrls) this.release(url);
  }
}

/** Returns the same object if nothing differs. */
function merged<Record extends object>(record: Record, change: Change<Record>): Record {
  const fields = typeof change === 'function' ? change(record) : change;
  const isSame = (Object.keys(fields) as (keyof Record)[]).every((name) => Object.is(fields[name], record[name]));
  return isSame ? record : { ...record, ...fields };
}
