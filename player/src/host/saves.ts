import { EMPTY_PROGRESS, type Progress, type SavedPlace } from '../story/progress.ts';

export interface Save extends SavedPlace {
  id: string;
  label: string;
  savedAt: string;
}

export interface SavedGame {
  version: 1;
  progress: Progress;
  /** Where the player was last; nothing after an ending, so that the work begins anew. */
  auto: Save | null;
  slots: Save[];
}

const NOTHING_SAVED: SavedGame = { version: 1, progress: EMPTY_PROGRESS, auto: null, slots: [] };
/** What the way so far may take up, in steps, when the browser's storage is full. */
const SHORT_HISTORY = 100;

const keyOf = (scope: string) => `vts_player_saves:${scope}`;

/** The saves of one work in the page's own storage. */
export class Saves {
  readonly scope: string;
  readonly #storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
  readonly #onWrite: (text: string) => void;
  readonly #onWarning: (message: string) => void;
  #game: SavedGame;
  #hasFailed = false;

  constructor(
    scope: string,
    storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>,
    onWrite: (text: string) => void,
    onWarning: (message: string) => void,
  ) {
    this.scope = scope;
    this.#storage = storage;
    this.#onWrite = onWrite;
    this.#onWarning = onWarning;
    this.#game = this.#read();
  }

  get game(): SavedGame {
    return this.#game;
  }

  #read(): SavedGame {
    try {
      const text = this.#storage.getItem(keyOf(this.scope));
      const game = text ? (JSON.parse(text) as Partial<SavedGame>) : undefined;
      if (game?.version !== 1) return NOTHING_SAVED;
      return { ...NOTHING_SAVED, ...game, progress: { ...EMPTY_PROGRESS, ...game.progress } };
    } catch (error) {
      this.#onWarning(`存档无法读取，从头开始：${(error as Error).message}`);
      return NOTHING_SAVED;
    }
  }

  keepPlace(progress: Progress, place: SavedPlace | null): void {
    const auto = place && { ...place, id: 'auto', label: '', savedAt: new Date().toISOString() };
    this.#write({ ...this.#game, progress, auto });
  }

  /** A save that cannot be written never stops the story; the player is told once. */
  #write(game: SavedGame): void {
    this.#game = game;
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
        this.#onWrite(text);
        return;
      } catch (error) {
        if (version !== shorter || this.#hasFailed) continue;
        this.#hasFailed = true;
        this.#onWarning(`存档无法写入：${(error as Error).message}`);
      }
    }
  }

  static clear(scope: string, storage: Pick<Storage, 'removeItem'>): void {
    storage.removeItem(keyOf(scope));
  }
}
