import type { Extensions } from '../extensions/extensions.ts';
import type { PlaybackRequest } from '../extensions/sdk/player.ts';
import type { Save, Saves } from '../host/saves.ts';
import { pictureOfNode } from '../media/picture.ts';
import type { Screen } from '../media/screen.ts';
import type { StoryRunner } from '../story/runner.ts';
import { say } from '../shell/texts.ts';
import type { Scenery } from './scenery.ts';

interface Playing {
  scenery: Scenery;
  runner: StoryRunner;
  screen: Screen;
  saves: Saves;
  extensions: Extensions;
  play(): void;
}

/** Leads into the story: first come the work's extensions, then its start page, then the first picture. */
export class Entrance {
  /** The node from which the author tries out the work. The story then begins at once. */
  startNodeId: string | undefined;
  readonly #session: Playing;
  readonly #onReady: () => void;
  /** What the viewer decided on the start page. */
  #request: PlaybackRequest | undefined;
  /** Commands that came before the extensions were active. They run afterwards. */
  readonly #waiting: (() => void)[] = [];
  #unpackings = 0;
  #loads = 0;

  constructor(session: Playing, startNodeId: string | undefined, onReady: () => void) {
    this.#session = session;
    this.startNodeId = startNodeId;
    this.#onReady = onReady;
  }

  /** Loads the extensions, also after every edit, which may bring others. */
  async unpack(): Promise<void> {
    const { scenery, extensions } = this.#session;
    const turn = ++this.#unpackings;
    const failure = await extensions.load(scenery.work).catch((error: Error) => error);
    if (failure) console.error(failure);
    if (turn !== this.#unpackings || scenery.phase !== 'package') return;
    // A work without its extensions would get stuck at the first mini-game, so it doesn't start.
    if (failure) return void (scenery.failure = say('boot.incomplete'));
    void this.#show();
    for (const command of this.#waiting.splice(0)) command();
  }

  /**
   * Keeps a command until the extensions are active, so that none of them misses the beginning. False: they are active
   * already.
   */
  holds(command: () => void): boolean {
    if (this.#session.scenery.phase !== 'package') return false;
    this.#waiting.push(command);
    return true;
  }

  /** The save from which the story goes on; undefined when it begins anew. */
  get save(): Save | undefined {
    const { saves } = this.#session;
    const { start, saveId = '' } = this.#request ?? {};
    if (this.startNodeId !== undefined || start === 'new') return undefined;
    return start === 'load' ? saves.find(saveId) : (saves.game.auto ?? undefined);
  }

  async load(): Promise<void> {
    if (this.#session.scenery.phase !== 'package') await this.#show();
  }

  async #show(): Promise<void> {
    const { scenery, runner, screen } = this.#session;
    const turn = ++this.#loads;
    scenery.boot = { progress: 40, label: say('boot.picture') };
    const hasEntry = scenery.work.plan.hasEntryView && !this.#request && this.startNodeId === undefined;
    scenery.phase = hasEntry ? 'entry' : 'loading';
    if (hasEntry) return this.#onReady();
    const { graph } = runner;
    const place = this.save;
    const nodeId = this.startNodeId ?? (place?.interactionId || place?.sceneId);
    const first = (nodeId !== undefined && graph.find(nodeId)) || graph.start();
    const startAt = place && first?.kind === 'scene' ? place.time : 0;
    const { resources } = scenery.work.snapshot;
    const picture = first && pictureOfNode(graph, first, resources, { origin: place?.origin, startAt });
    // A film that can't be played is reported later, when it is shown.
    if (picture) await screen.prepare([picture]).catch(() => undefined);
    if (turn !== this.#loads) return;
    if (this.#request?.autoPlay) return this.#session.play();
    scenery.boot = { progress: 100, needsUserGesture: true, gestureType: 'start' };
    this.#onReady();
  }

  /** Goes to the loading screen, or without a request back to the start page, if there is one. */
  decide(request: PlaybackRequest | undefined): void {
    this.#request = request;
    this.startNodeId = undefined;
    void this.#show();
  }

  /**
   * Marks the story as begun. Every way into the story calls this, even during the loading. False: it has begun
   * already.
   */
  pass(): boolean {
    const { scenery } = this.#session;
    if (scenery.phase === 'playing') return false;
    const wasReady = scenery.phase === 'entry' || scenery.boot.needsUserGesture;
    this.#loads++;
    scenery.phase = 'playing';
    scenery.boot = { progress: 100, isStartRequesting: true };
    if (!wasReady) this.#onReady();
    return true;
  }

  close(): void {
    this.#loads++;
    this.#unpackings++;
  }
}
