import {
  createDefaultThemes,
  createEmptyPloqResources,
  normalizePloqSnapshot,
  type PloqSnapshot,
  ploqToVts,
  type VtsPackage,
} from '#schema';
import { editHistory, type EditHistoryManager } from '#studio/agent/history/index.ts';
import { reconcileCommercialSnapshot } from '#studio/layout/commercial/rules.ts';
import { errorText } from '#studio/errorText.ts';
import { commitDocumentEdit, type DocumentEditMeta } from './commitDocumentEdit.ts';
import { createRenderCoalescer } from './renderCoalescer.ts';
import { bindSnapshotToRoot, snapshotRootOf } from './snapshotRoots.ts';

export const RENDER_COALESCE_MS = 100;
export const AGENT_STAGE_COALESCE_MS = 400;
export const COMPILE_DEBOUNCE_MS = 300;

/** What the views show. It follows the document at most once in each window. */
export interface DocumentView {
  snapshot: PloqSnapshot | null;
  /** The work as players read it; null after a failed compile. */
  vtsResult: VtsPackage | null;
  transpileError: string;
}

/** Reads the document as it stands now, ahead of what is shown. Whoever edits must start from here. */
export interface DocumentRef {
  readonly current: PloqSnapshot | null;
}

export type UpdateSnapshot = (snapshot: PloqSnapshot | null, meta?: DocumentEditMeta) => void;

/**
 * The open work of this window. Edits change `current` at once, so that each builds on the one before; the view follows. Nothing
 * that is shown ever flows back into `current`.
 */
export class OpenDocument implements DocumentRef {
  #current: PloqSnapshot | null = null;
  #view: DocumentView = { snapshot: null, vtsResult: null, transpileError: '' };
  #compileTimer: ReturnType<typeof setTimeout> | undefined;
  readonly #history: EditHistoryManager;
  readonly #listeners = new Set<() => void>();
  readonly #renders = createRenderCoalescer<PloqSnapshot | null>(
    (snapshot) => this.#show({ snapshot }),
    RENDER_COALESCE_MS,
  );

  constructor(history: EditHistoryManager = editHistory) {
    this.#history = history;
  }

  get current(): PloqSnapshot | null {
    return this.#current;
  }

  getView = (): DocumentView => this.#view;

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** The one way to change the work, and to open or close one that lies in a folder. */
  updateSnapshot: UpdateSnapshot = (next, meta) => {
    const before = this.#current;
    const after = next && reconcileCommercialSnapshot(next);
    const root = snapshotRootOf(next) ?? snapshotRootOf(before);
    if (after && root !== undefined) bindSnapshotToRoot(after, root);

    if (snapshotRootOf(after) === snapshotRootOf(before)) {
      const getCurrent = () => this.#current;
      commitDocumentEdit({ before, after, meta, apply: this.#commit, getCurrent }, this.#history);
      return;
    }
    // Who opens or closes a work names no edit. This one comes late, from a task on a work that is no longer open.
    if (meta) return;
    // Another work: undo never leads back into the last one, and views must not show it beside the new folder.
    this.#history.clear();
    this.#commit(after);
    this.#renders.flush();
  };

  /** Opens a work that comes from the page's own storage or from a bundle. */
  load(snapshot: PloqSnapshot | null): void {
    const loaded = normalizeSnapshot(snapshot);
    this.#renders.cancel();
    clearTimeout(this.#compileTimer);
    this.#history.clear();
    this.#current = loaded;
    this.#show({ snapshot: loaded, ...(loaded ? compile(loaded) : { vtsResult: null }) });
  }

  forgetCompileResult(): void {
    this.#show({ vtsResult: null, transpileError: '' });
  }

  /** An agent task commits every result of its tools: the views follow it in longer steps. */
  setAgentActive(isActive: boolean): void {
    if (!isActive) this.#renders.flush();
    this.#renders.setWindow(isActive ? AGENT_STAGE_COALESCE_MS : RENDER_COALESCE_MS);
  }

  dispose(): void {
    this.#renders.cancel();
    clearTimeout(this.#compileTimer);
  }

  #commit = (snapshot: PloqSnapshot | null): void => {
    this.#current = snapshot;
    this.#renders.push(snapshot);
    clearTimeout(this.#compileTimer);
    if (snapshot) this.#compileTimer = setTimeout(() => this.#show(compile(snapshot)), COMPILE_DEBOUNCE_MS);
    else this.#show({ vtsResult: null });
  };

  #show(changes: Partial<DocumentView>): void {
    this.#view = { ...this.#view, ...changes };
    [...this.#listeners].forEach((listener) => listener());
  }
}

function compile(snapshot: PloqSnapshot): Omit<DocumentView, 'snapshot'> {
  try {
    return { vtsResult: ploqToVts(snapshot), transpileError: '' };
  } catch (error) {
    return { vtsResult: null, transpileError: errorText(error) };
  }
}

const NO_GAME_ASSETS = { gameCoverAssetId: '', gameVideoAssetId: '' };

/** Fills what older works in the page's storage may lack. */
export function normalizeSnapshot(snapshot: PloqSnapshot | null): PloqSnapshot | null {
  if (!snapshot) return null;
  const { main, resources, ...rest } = normalizePloqSnapshot(snapshot);
  return {
    ...rest,
    main: {
      ...main,
      meta: { ...NO_GAME_ASSETS, ...main.meta },
      themes: main.themes?.length ? main.themes : createDefaultThemes(),
    },
    resources: resources ?? createEmptyPloqResources(),
  };
}
