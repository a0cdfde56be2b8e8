import type { PloqChapter } from '#schema';
import { EMPTY_PROGRESS, joinProgress, type Progress, type SavedPlace } from '../story/progress.ts';
import { nameChapters } from './countedChapters.ts';

export interface Save extends SavedPlace {
  id: string;
  label: string;
  savedAt: string;
}

export interface SaveSummary extends Pick<Save, 'id' | 'label' | 'savedAt' | 'sceneId'> {
  /** The chapter's present position in the work. */
  chapterIndex: number;
  isAuto: boolean;
}

export interface SavedGame {
  version: 1;
  progress: Progress;
  /** Where the viewer left off. Null: the next start begins at the beginning. */
  auto: Save | null;
  slots: Save[];
}

const NOTHING_SAVED: SavedGame = { version: 1, progress: EMPTY_PROGRESS, auto: null, slots: [] };
/** How many steps of the viewer's path the automatic save keeps when the browser's storage is full. */
const SHORT_HISTORY = 100;

const AUTO_ID = 'auto';

function readGame(text: string, chapters: readonly PloqChapter[]): SavedGame | undefined {
  const { version, progress, auto = null, slots = [] } = JSON.parse(text) as Partial<SavedGame>;
  if (version !== 1) return undefined;
  return nameChapters({ version, progress: { ...EMPTY_PROGRESS, ...progress }, auto, slots }, chapters);
}

const keyOf = (scope: string) => `vts_player_saves:${scope}`;

interface SavesEvents {
  onWrite(text: string): void;
  onWarning(message: string): void;
  /** Called once, when a save can't be written: the next start won't find what is played now. */
  onLoss(): void;
}

/** The saves of one work in the page's own storage. */
export class Saves {
  readonly scope: string;
  /** Whether the next start will find what was written last. */
  isKept = true;
  readonly #chapters: () => readonly PloqChapter[];
  readonly #storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
  readonly #events: SavesEvents;
  readonly #listeners = new Set<(saves: SaveSummary[]) => void>();
  #game: SavedGame;
  /** The record as this page has last read or written it. */
  #text: string | null = null;
  #hasFailed = false;
  #hasToldLoss = false;

  constructor(
    scope: string,
    chapters: () => readonly PloqChapter[],
    storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>,
    events: SavesEvents,
  ) {
    this.scope = scope;
    this.#chapters = chapters;
    this.#storage = storage;
    this.#events = events;
    this.#game = this.#read() ?? NOTHING_SAVED;
  }

  /** Reads the stored saves. Undefined if there are none, or none that are new, or if they can't be read. */
  #read(): SavedGame | undefined {
    try {
      const text = this.#storage.getItem(keyOf(this.scope));
      if (!text || text === this.#text) return undefined;
      this.#text = text;
      return readGame(text, this.#chapters());
    } catch (error) {
      this.#hasFailed = true;
      this.#events.onWarning(`存档无法读取，从头开始：${(error as Error).message}`);
      return undefined;
    }
  }

  /** Takes over what a second tab with the same work has saved. Any later write would overwrite that. */
  get game(): SavedGame {
    // Where storage can neither be read nor written, another attempt would only repeat the warning.
    const stored = this.#hasFailed && this.#text === null ? undefined : this.#read();
    return (this.#game = stored ?? this.#game);
  }

  /** Returns what was explored here and in a second tab. */
  keepPlace(explored: Progress, place: SavedPlace | null): Progress {
    const progress = joinProgress(this.game.progress, explored);
    const auto = place && { ...place, id: AUTO_ID, label: '自动存档', savedAt: new Date().toISOString() };
    this.#write({ ...this.#game, progress, auto });
    return progress;
  }

  get #all(): Save[] {
    const { auto, slots } = this.game;
    return auto ? [...slots, auto] : slots;
  }

  /** All saves, the newest first. */
  list(): SaveSummary[] {
    return this.#all.map((save) => this.#summaryOf(save)).toSorted((a, b) => b.savedAt.localeCompare(a.savedAt));
  }

  #summaryOf({ id, label, savedAt, unitId, sceneId }: Save): SaveSummary {
    const chapterIndex = Math.max(
      0,
      this.#chapters().findIndex((chapter) => chapter.unitId === unitId),
    );
    return { id, label, savedAt, chapterIndex, sceneId, isAuto: id === AUTO_ID };
  }

  find(id: string): Save | undefined {
    return this.#all.find((save) => save.id === id);
  }

  subscribe(listener: (saves: SaveSummary[]) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Throws when the storage has no room: the viewer must not rely on a save that the next start won't find. */
  create(place: SavedPlace, label = ''): SaveSummary {
    const { slots } = this.game;
    const number = Math.max(0, ...slots.map(({ id }) => Number(id.split('-')[1]) || 0)) + 1;
    const id = `slot-${number}-${Date.now().toString(36)}`;
    const save = { ...place, id, label: label.trim() || `存档 ${number}`, savedAt: new Date().toISOString() };
    const game = { ...this.#game, slots: [save, ...slots] };
    if (!this.#store(game)) throw new Error('存档无法写入：存储空间不足');
    this.#take(game);
    return this.#summaryOf(save);
  }

  rename(id: string, label: string): void {
    const { slots } = this.game;
    this.#write({ ...this.#game, slots: slots.map((save) => (save.id === id ? { ...save, label } : save)) });
  }

  remove(id: string): void {
    const { auto, slots } = this.game;
    this.#write({ ...this.#game, auto: id === AUTO_ID ? null : auto, slots: slots.filter((save) => save.id !== id) });
  }

  /** A save that cannot be written never stops the story; the viewer is told once. */
  #write(game: SavedGame): void {
    if (!this.#store(game) && !this.#hasToldLoss) {
      this.#hasToldLoss = true;
      this.#events.onLoss();
    }
    this.#take(game);
  }

  #take(game: SavedGame): void {
    this.#game = game;
    for (const tell of this.#listeners) tell(this.list());
  }

  #store(game: SavedGame): boolean {
    const { auto } = game;
    const shorter = {
      ...game,
      progress: { ...game.progress, lastEntries: {} },
      auto: auto && { ...auto, history: auto.history.slice(-SHORT_HISTORY) },
    };
    for (const version of [game, shorter]) {
      const text = JSON.stringify(version);
      try {
        this.#storage.setItem(keyOf(this.scope), text);
        this.#text = text;
        this.#events.onWrite(text);
        return (this.isKept = true);
      } catch (error) {
        if (version !== shorter || this.#hasFailed) continue;
        this.#hasFailed = true;
        this.#events.onWarning(`存档无法写入：${(error as Error).message}`);
      }
    }
    return (this.isKept = false);
  }

  static clear(scope: string, storage: Pick<Storage, 'removeItem'>): void {
    storage.removeItem(keyOf(scope));
  }
}
