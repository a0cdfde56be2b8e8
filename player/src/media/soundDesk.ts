import type { BackgroundMusic, PloqZoneMusic } from '#schema';

/** The music of the node, and that of its zone. */
export type MusicName = 'bgm' | 'zoneMusic';

/** The rate of the film, and for each music the share of its own volume that is heard. */
export type SoundAdjustment = { rate: number } & Record<MusicName, { gain: number; isPaused: boolean }>;

/** Music and sounds of the story, apart from the films' own. */
export interface SoundDesk {
  /** The zone of the node that was entered. Its music plays on as long as the nodes name the same. */
  enterZone(music: PloqZoneMusic | undefined): void;
  /** The next entering begins its music anew, as after going back. */
  leaveZone(): void;
  setNodeMusic(music: BackgroundMusic | undefined): void;
  playOnce(assetId: string, volume?: number): void;
  preload(assetIds: readonly string[]): void;
  adjust(adjustment: SoundAdjustment): void;
  describe(name: MusicName): { assetRef: string | null; playing: boolean };
  setRunning(isRunning: boolean): void;
  /** With each frame of the page; the seconds until the story leaves the zone, where that is known. */
  frame(passed: number, untilZoneEnds?: number): void;
  clear(): void;
}
