import type { BackgroundMusic, PloqZoneMusic } from '#schema';

/** The music of the node, and that of its zone. */
export type MusicName = 'bgm' | 'zoneMusic';

/** `rate` is that of the film; `gain` is a factor on the author's volume. */
export type SoundAdjustment = { rate: number } & Record<MusicName, { gain: number; isPaused: boolean }>;

/** Music and sounds of the story, apart from the films' own. */
export interface SoundDesk {
  /** Plays the zone music of a node. If the same music is playing already, it goes on. */
  enterZone(music: PloqZoneMusic | undefined): void;
  /** Stops the zone's music, which then starts over even in the same zone. */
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
