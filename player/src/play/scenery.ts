import { shallowReactive } from 'vue';
import type { PlayerGamePhase } from 'vts-runtime-sdk';
import type { Lock } from '#core';
import type { BootState } from '#schema';
import type { Surface } from '../extensions/surfaces.ts';
import type { Work } from '../host/work.ts';
import type { StoryView } from '../story/events.ts';
import type { ChangeToast } from '../story/variables.ts';
import type { InteractionRun } from './interactionRun.ts';
import { say } from '../shell/texts.ts';

/** What the page shows of a running work. Only the session and its parts write it. */
export interface Scenery {
  work: Work;
  phase: PlayerGamePhase;
  boot: BootState;
  view: StoryView | null;
  /** The stage of the running interaction. Once that is left, its stage stays for a moment. */
  stage: InteractionRun | null;
  /** Width by height of the picture. */
  ratio: number | undefined;
  /** Seconds into the scene or interaction. */
  time: number;
  /** Seconds left to decide. */
  countdown: number | undefined;
  /** The pages over the story, for which it stands still; the last is on top. */
  surfaces: readonly Surface[];
  /** The lock at which the story waits. */
  lock: Lock | undefined;
  /** Whether the leave confirmation is shown. */
  asksToLeave: boolean;
  /** Whether buttons and progress bar are shown. If not, the next tap brings them back. */
  hasControls: boolean;
  /** The viewer hasn't moved for a while, so the playback bar may hide. */
  isBarResting: boolean;
  /** The rate that the viewer has chosen, and the one at which the film plays now. */
  userRate: number;
  rate: number;
  /** The viewer holds the picture to speed it up. */
  isSpeeding: boolean;
  /** The story goes back to a node whose picture is still loading. */
  isRewinding: boolean;
  toasts: readonly (ChangeToast & { id: number })[];
  isPaused: boolean;
  /** There is nothing to show yet, or the film waits for data. */
  isWaiting: boolean;
  /** The story goes on with a tap: the browser plays no sound before one, or something outside the page paused it. */
  needsTap: boolean;
  failure: string;
}

export const createScenery = (work: Work): Scenery =>
  shallowReactive<Scenery>({
    work,
    phase: work.plan.ordinary.length > 0 ? 'package' : 'loading',
    boot: { progress: 0, label: say('boot.work') },
    view: null,
    stage: null,
    ratio: undefined,
    time: 0,
    countdown: undefined,
    surfaces: [],
    lock: undefined,
    asksToLeave: false,
    hasControls: true,
    isBarResting: false,
    userRate: 1,
    rate: 1,
    isSpeeding: false,
    isRewinding: false,
    toasts: [],
    isPaused: false,
    isWaiting: false,
    needsTap: false,
    failure: '',
  });
