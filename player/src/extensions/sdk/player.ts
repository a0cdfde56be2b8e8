/**
 * What extensions can reach of the player: a playing work, or a preview without a running story. `Caller` checks their
 * rights first.
 */
import type {
  PlayerExtensionContext,
  PlayerExtensionEvent,
  PlayerExtensionSnapshot,
  PlayerGamePhase,
  PlayerSaveSummary,
  RuntimeInteractionResultValues,
  RuntimeVueViewProps,
  StoryDataSource,
} from 'vts-runtime-sdk';
import type { VariableValue } from '#schema';
import type { Saves } from '../../host/saves.ts';
import type { SoundDesk } from '../../media/soundDesk.ts';
import type { DeclaredVariables } from '../../story/variables.ts';
import type { SurfaceHost } from '../viewProps.ts';

/** The part of the snapshot that is the same for every extension. */
export type Moment = Omit<PlayerExtensionSnapshot, 'owner'>;

export type PlaybackRequest = NonNullable<Parameters<RuntimeVueViewProps['navigation']['openPlayback']>[0]>;

/** News for extensions, told after the story has finished its step, so that a listener may give the next command. */
export type PlayerNews =
  | { type: 'moment' }
  | { type: 'phase'; phase: PlayerGamePhase }
  | { type: 'event'; event: PlayerExtensionEvent }
  | { type: 'saves' }
  | { type: 'shared'; key: string };

export interface Player {
  readonly host: SurfaceHost;
  readonly phase: PlayerGamePhase;
  /** Whether the story's time runs. */
  readonly isRunning: boolean;
  /** Whether a move of the story waits for a lock. */
  readonly isHeld: boolean;
  readonly videoTime: number;
  readonly news: News;
  readonly media: PlayerExtensionContext['media'];
  readonly recorder: PlayerExtensionContext['audio']['capture'];
  readonly sounds: Pick<SoundDesk, 'playOnce' | 'preload'>;
  readonly saves: Pick<Saves, 'list' | 'rename' | 'remove'>;
  readonly storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
  /** Returns the same object until the story changes, and so does `describeStory`. */
  moment(): Moment;
  describeStory(): StoryDataSource;
  askIntent: PlayerExtensionContext['ai']['intent'];
  declare(variables: DeclaredVariables): void;
  setVariable(name: string, value: VariableValue): void;
  submit(exitId: string): void;
  finish(values: RuntimeInteractionResultValues): void;
  goTo(nodeId: string, way: 'jump' | 'rewind'): void;
  restart(): void;
  createSave(label?: string): PlayerSaveSummary;
  openPlayback(request: PlaybackRequest): void;
  openEntry(): void;
  leave(): void;
  dispose(): void;
}

export class News {
  readonly #listeners = new Set<(news: PlayerNews) => void>();

  listen(listener: (news: PlayerNews) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Tells the news after the current step, to those listeners who have not left by then. */
  tell(news: PlayerNews): void {
    const listeners = [...this.#listeners];
    queueMicrotask(() => {
      for (const listener of listeners) if (this.#listeners.has(listener)) listener(news);
    });
  }
}

type RefusalCode =
  | 'NOT_READY'
  | 'CAPABILITY_DENIED'
  | 'STALE_INSTANCE'
  | 'INVALID_TARGET'
  | 'ALREADY_SUBMITTED'
  | 'SURFACE_NOT_FOUND';

export class Refusal extends Error {
  readonly code: RefusalCode;

  constructor(code: RefusalCode, reason: string) {
    super(`${code}: ${reason}`);
    this.code = code;
  }
}
