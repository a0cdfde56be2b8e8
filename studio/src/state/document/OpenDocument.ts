import {
  createDefaultThemes,
  createEmptyPloqResources,
  normalizePloqSnapshot,
  type PloqSnapshot,
  ploqToVts,
  type VtsPackage,
} from '#schema';
import { errorText } from '#studio/platform/errorText.ts';
import { reconcileCommercialSnapshot } from '../commercial/rules.ts';
import { shareUnchanged } from '../edits/records.ts';
import { editHistory } from '../history/editHistory.ts';
import type { EditHistoryManager } from '../history/EditHistoryManager.ts';
import { tellOfStickersBehindLoops } from '../stages/stickersBehindLoops.ts';
import { commitDocumentEdit, type DocumentEditMeta } from './commitDocumentEdit.ts';
import { LastingChanges } from './lastingChanges.ts';
import { createRenderCoalescer } from './renderCoalescer.ts';

const RENDER_COALESCE_MS = 100;
export const AGENT_STAGE_COALESCE_MS = 400;
const COMPILE_DEBOUNCE_MS = 300;

/** What the views show. It may be older than the document, since frequent edits are shown together. */
export interface DocumentView {
  work: OpenWork;
  snapshot: PloqSnapshot | null;
  /** The compiled work. Null after a failed compile. */
  vtsResult: VtsPackage | null;
  transpileError: string;
}

/** Reads the document as it stands now, ahead of what is shown. */
export interface DocumentRef {
  readonly current: PloqSnapshot | null;
}

/**
 * Returns the changed work; the same snapshot or null means no change. Make new objects for whatever changes, up to the
 * root: a change in place is neither saved nor undone, and the players don't notice it.
 */
export type WorkChange = (latest: PloqSnapshot) => PloqSnapshot | null;

/**
 * One work, from its opening until it is closed or replaced. After that `current` is null and edits do nothing, so a
 * task that ends late never writes into the next work.
 */
export interface OpenWork extends DocumentRef {
  /** Null on the start page and in a plain browser. */
  readonly projectRoot: string | null;
  /** Changes the work. False when it stayed as it was. */
  edit: (change: WorkChange, meta?: DocumentEditMeta) => boolean;
  /** Applies later lasting changes, such as new file names, to an earlier state. */
  upToDate: (state: PloqSnapshot) => PloqSnapshot;
}

/**
 * Gets each new state after an edit, undo or redo, except after edits whose save waits.
 * `mayReplaceOutsideChanges` is false for edits that only adapt the work to changed files.
 */
export type DocumentFollower = (work: OpenWork, snapshot: PloqSnapshot, mayReplaceOutsideChanges: boolean) => void;

/**
 * The open work of this window. Edits change `current` at once, so each edit builds on the one before; the views follow
 * later. Never copy from the views back into `current`.
 */
export class OpenDocument implements DocumentRef {
  #current: PloqSnapshot | null = null;
  #lastingChanges = new LastingChanges();
  #work = this.#createWork(null);
  #view: DocumentView = { work: this.#work, snapshot: null, vtsResult: null, transpileError: '' };
  #compileTimer: ReturnType<typeof setTimeout> | undefined;
  readonly #history: EditHistoryManager;
  readonly #listeners = new Set<() => void>();
  readonly #followers: DocumentFollower[] = [];
  readonly #renders = createRenderCoalescer<PloqSnapshot | null>(
    (snapshot) => this.#show({ work: this.#work, snapshot }),
    RENDER_COALESCE_MS,
  );

  constructor(history: EditHistoryManager = editHistory) {
    this.#history = history;
  }

  get current(): PloqSnapshot | null {
    return this.#current;
  }

  get work(): OpenWork {
    return this.#work;
  }

  getView = (): DocumentView => this.#view;

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** Adds a follower. Listeners of `subscribe` may miss states, as they follow the views. */
  follow(follower: DocumentFollower): void {
    this.#followers.push(follower);
  }

  /** Opens a work from a folder. Clears the undo history, and shows the work at once. */
  open(snapshot: PloqSnapshot | null, projectRoot: string | null): void {
    const opened = snapshot && reconcileCommercialSnapshot(snapshot);
    this.#history.clear();
    this.#work = this.#createWork(projectRoot);
    this.#replace(opened);
    this.#renders.flush();
  }

  close(): void {
    this.open(null, null);
  }

  /** Opens a work from the page's own storage or from a bundle. */
  load(snapshot: PloqSnapshot | null): void {
    const loaded = normalizeSnapshot(snapshot);
    this.#renders.cancel();
    clearTimeout(this.#compileTimer);
    this.#history.clear();
    this.#work = this.#createWork(null);
    this.#current = loaded;
    this.#show({ work: this.#work, snapshot: loaded, ...(loaded ? compile(loaded) : { vtsResult: null }) });
  }

  forgetCompileResult(): void {
    this.#show({ vtsResult: null, transpileError: '' });
  }

  /** Updates the views less often during an agent task, since its tools make many edits. */
  setAgentActive(isActive: boolean): void {
    if (!isActive) this.#renders.flush();
    this.#renders.setWindow(isActive ? AGENT_STAGE_COALESCE_MS : RENDER_COALESCE_MS);
  }

  /** Shows the latest state at once, for example after an edit in a form. */
  showLatest(): void {
    this.#renders.flush();
  }

  #createWork(projectRoot: string | null): OpenWork {
    const getCurrent = () => (this.#work === work ? this.#current : null);
    const lastingChanges = (this.#lastingChanges = new LastingChanges());
    const upToDate = (state: PloqSnapshot) => lastingChanges.upToDate(state);
    const work: OpenWork = {
      projectRoot,
      get current() {
        return getCurrent();
      },
      edit: (change, meta) => {
        const before = getCurrent();
        if (meta?.undo === 'lasting') lastingChanges.add(change, meta.coalesceKey);
        const changed = before && change(before);
        if (!changed || changed === before) return false;
        const after = reconcileCommercialSnapshot(changed);
        const apply = (state: PloqSnapshot | null) => this.#commit(state, meta);
        commitDocumentEdit({ before, after, meta, apply, getCurrent, upToDate }, this.#history);
        return true;
      },
      upToDate,
    };
    return work;
  }

  /** Makes a state current: a new one, or an earlier one that undo or redo restores. */
  #commit = (state: PloqSnapshot | null, { save }: DocumentEditMeta = {}): void => {
    const latest = state && this.#lastingChanges.upToDate(state);
    // Applying the lasting changes again makes new objects, even for parts that are equal. Those parts get their
    // current objects back.
    const snapshot = latest === state ? state : shareUnchanged(this.#current, latest);
    if (snapshot && this.#current) tellOfStickersBehindLoops(this.#current, snapshot);
    // Call the followers before the views, since a view may react with the next edit.
    if (snapshot && save !== 'waits')
      this.#followers.forEach((follow) => follow(this.#work, snapshot, save !== 'yields'));
    this.#replace(snapshot);
  };

  #replace(snapshot: PloqSnapshot | null): void {
    if (snapshot) this.#lastingChanges.noteCurrent(snapshot);
    this.#current = snapshot;
    this.#renders.push(snapshot);
    clearTimeout(this.#compileTimer);
    if (snapshot) this.#compileTimer = setTimeout(() => this.#show(compile(snapshot)), COMPILE_DEBOUNCE_MS);
    else this.#show({ vtsResult: null });
  }

  #show(changes: Partial<DocumentView>): void {
    this.#view = { ...this.#view, ...changes };
    [...this.#listeners].forEach((listener) => listener());
  }
}

function compile(snapshot: PloqSnapshot): Pick<DocumentView, 'vtsResult' | 'transpileError'> {
  try {
    return { vtsResult: ploqToVts(snapshot), transpileError: '' };
  } catch (error) {
    return { vtsResult: null, transpileError: errorText(error) };
  }
}

const NO_GAME_ASSETS = { gameCoverAssetId: '', gameVideoAssetId: '' };

/** Adds fields that older works may lack. */
function normalizeSnapshot(snapshot: PloqSnapshot | null): PloqSnapshot | null {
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
