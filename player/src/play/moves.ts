import type { StoryVariables } from '#core';
import { isCutOff } from '../host/insist.ts';
import type { SaveSummary, Saves } from '../host/saves.ts';
import type { SoundDesk } from '../media/soundDesk.ts';
import type { StoryRunner } from '../story/runner.ts';
import type { Entrance } from './entrance.ts';
import type { Pages } from './pages.ts';
import type { Scenery } from './scenery.ts';

interface Playing {
  readonly runner: StoryRunner;
  readonly scenery: Scenery;
  readonly saves: Saves;
  readonly pages: Pages;
  readonly sounds: SoundDesk;
  readonly isTrial: boolean;
  passLock(): void;
  reload(): void;
}

/**
 * Moves in the story that viewer, author or extensions ask for: to restart, go back, load a save or jump to any node.
 */
export class Moves {
  /** Set while somebody moves the story: no notices announce variables then, and the next picture starts over. */
  isRestoring = false;
  /** Whether the viewer has tried again since the last picture was shown. */
  hasRetried = false;
  readonly #session: Playing;
  readonly #entrance: Entrance;
  readonly #goOn: () => void;

  constructor(session: Playing, entrance: Entrance, goOn: () => void) {
    this.#session = session;
    this.#entrance = entrance;
    this.#goOn = goOn;
  }

  restore<Result>(move: () => Result): Result {
    this.isRestoring = true;
    const result = move();
    this.isRestoring = false;
    return result;
  }

  #goBack(move: (held?: StoryVariables) => void, keepsMusic = false): void {
    if (this.#entrance.holds(() => this.#goBack(move))) return;
    const { runner, pages, sounds, saves } = this.#session;
    // Before the story begins, what the viewer holds is only in the saved game.
    const { auto, progress } = saves.game;
    const held = this.#entrance.pass() ? (auto?.variables ?? progress.lastVariables) : undefined;
    pages.closeAll();
    this.restore(() => move(held && new Map(Object.entries(held))));
    if (!runner.lock && !keepsMusic) sounds.leaveZone();
    this.#goOn();
  }

  restart(): void {
    this.#goBack(() => this.#session.runner.journey.restart());
  }

  restartChapter(chapterIndex: number): void {
    const { view, journey } = this.#session.runner;
    const isNext = view?.kind === 'ending' && view.nextChapterIndex === chapterIndex;
    this.#goBack((held) => journey.restartChapter(chapterIndex, held), isNext);
  }

  rewind(nodeId: string): void {
    const { runner, scenery } = this.#session;
    const { seekLoadingEnabled } = scenery.work.snapshot.variables.starMap;
    this.#goBack((held) => {
      scenery.isRewinding = runner.journey.rewind(nodeId, held) && !runner.lock && seekLoadingEnabled;
    });
  }

  retry(): void {
    this.#goBack(() => this.#session.runner.journey.retry());
  }

  /** Undefined where there is no place to save: before the start, at an ending and at a lock. */
  createSave(label?: string): SaveSummary | undefined {
    const { runner, saves } = this.#session;
    const place = runner.journey.capture();
    return place && !runner.lock ? saves.create(place, label) : undefined;
  }

  /** Goes on at a save, or just before it if its node has gone. If that fails too, a story not yet begun begins anew. */
  loadSave(id: string): void {
    const { runner, saves } = this.#session;
    const { journey } = runner;
    const save = saves.find(id);
    if (save) this.#goBack(() => journey.resume(save) || journey.resumeBefore(save) || runner.view || runner.start());
  }

  /** Goes on at another node with the variables as they are. */
  jump(nodeId: string): boolean {
    const { runner, pages } = this.#session;
    if (!runner.graph.find(nodeId)) return false;
    if (this.#entrance.holds(() => this.jump(nodeId) && this.#session.passLock())) return true;
    this.#entrance.pass();
    pages.closeAll();
    this.#goOn();
    return this.restore(() => runner.start(nodeId));
  }

  /** Goes back from a node that can't be shown to the last choice, or else the last scene. */
  stepBack(): void {
    this.#goBack(() => this.#session.runner.journey.stepBack());
  }

  /**
   * Tries again after a failure or an endless wait. Reloads the page if need be, since browsers may not ask for a lost
   * script again.
   */
  async tryAgain(): Promise<void> {
    const { scenery, saves, isTrial } = this.#session;
    if (scenery.phase !== 'playing') return this.#session.reload();
    const isStuck = !scenery.failure;
    // Ends all requests, since six dead connections would keep the browser from making new ones.
    if (isStuck) window.stop();
    if ((isStuck || this.hasRetried) && saves.isKept && !isTrial && !(await isCutOff())) return this.#session.reload();
    this.recover();
    this.hasRetried = true;
  }

  /** Enters the present place again, after a failure or an endless wait. */
  recover(): void {
    const { runner, scenery } = this.#session;
    const place = runner.journey.capture();
    scenery.failure = '';
    this.restore(() => {
      if (!place || !runner.journey.resume(place)) runner.start();
    });
  }

  /** Skips a film that failed, for an author who hasn't converted it yet. */
  skipFilm(): void {
    const { runner, scenery } = this.#session;
    scenery.failure = '';
    runner.skipFilm();
  }
}
