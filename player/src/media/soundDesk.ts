import type { BackgroundMusic, PloqZoneMusic } from '#schema';

/** The music of the node, and that of its zone. */
export type MusicName = 'bgm' | 'zoneMusic';

/** The rate of the film, and for each music whether it is paused and the share of its own volume that is heard. */
export type SoundAdjustment = { rate: number } & Record<MusicName, { gain: number; isPaused: boolean }>;

/** Music and sounds of the story, apart from the films' own. */
export interface SoundDesk {
  /** Enters the zone of a node. Its music plays on as long as the next nodes name the same zone. */
  enterZone(music: PloqZoneMusic | undefined): void;
  /** Stops the zone's music. The next zone starts its own from the beginning. */
  leaveZone(): void;
  setNodeMusic(music: BackgroundMusic | undefined): void;
  playOnce(assetId: string, volume?: number): void;
  preload(assetIds: readonly string[]): void;
  adjust(adjustment: SoundAdjustment): void;
  describe(name: MusicName): { assetRef: string | null; playing: boolean };
  setRunning(isRunning: boolean): void;
  /**
   * Called with each frame while the story runs. `untilZoneEnds`: the seconds until the story leaves the zone, where
   * that is known.
   */
  frame(passed: number, untilZoneEnds?: number): void;
  clear(): void;
}
