/** A level meter that stays still in silence, opens for a voice above the noise of the room, and moves smoothly. */
import { toThousandths } from './bandLevels.ts';

export interface VoiceLevelDisplayOptions {
  bars?: number;
  /** How far the loudest bar must rise above the noise floor to open the gate. */
  openMargin?: number;
  /** How close to the noise floor the loudest bar must fall for the gate to close. */
  closeMargin?: number;
  /** How long the gate stays open after the last loud frame, at least. */
  holdMs?: number;
  /** Smoothing of rising and falling bars, per frame. */
  attack?: number;
  release?: number;
  /** The noise floor follows the quietest peak of this window. */
  floorWindowMs?: number;
  floorRise?: number;
  floorFall?: number;
  maxFloor?: number;
  /** Lower bars are shown as 0. */
  deadZone?: number;
}

export interface VoiceLevelDisplay {
  /** Takes raw levels and returns the bars to show. */
  push(raw: ArrayLike<number>, nowMs?: number): number[];
  reset(): void;
  /** The noise floor; 0 before the first push. */
  floor(): number;
  /** Whether a voice is heard. */
  active(): boolean;
}

const REFERENCE_FRAME_MS = 1000 / 60;

/** The coefficient for an elapsed time, so that the bars move alike at any frame rate. */
function frameFactor(alpha: number, elapsedMs: number): number {
  const frames = Math.min(Math.max(elapsedMs / REFERENCE_FRAME_MS, 0.2), 6);
  return 1 - (1 - alpha) ** frames;
}

export function createVoiceLevelDisplay(options: VoiceLevelDisplayOptions = {}): VoiceLevelDisplay {
  const { openMargin = 0.06, holdMs = 160, attack = 0.55, release = 0.18 } = options;
  const { floorRise = 0.06, floorFall = 0.25, maxFloor = 0.22, deadZone = 0.02 } = options;
  const count = Math.max(1, options.bars ?? 5);
  const closeMargin = Math.min(options.closeMargin ?? 0.03, openMargin);
  const floorWindowMs = Math.max(200, options.floorWindowMs ?? 1000);

  const silence = () => ({
    floor: undefined as number | undefined,
    isOpen: false,
    lastLoudMs: 0,
    previousMs: undefined as number | undefined,
    peaks: [] as { at: number; peak: number }[],
    bars: Array.from({ length: count }, () => 0),
  });
  let state = silence();

  function followFloor(peak: number, nowMs: number, elapsedMs: number): number {
    state.peaks = state.peaks.filter(({ at }) => at >= nowMs - floorWindowMs);
    state.peaks.push({ at: nowMs, peak });
    const target = Math.min(maxFloor, ...state.peaks.map((entry) => entry.peak));
    const { floor = target } = state;
    return floor + (target - floor) * frameFactor(target < floor ? floorFall : floorRise, elapsedMs);
  }

  return {
    push(raw, nowMs = Date.now()) {
      const elapsedMs = state.previousMs === undefined ? REFERENCE_FRAME_MS : nowMs - state.previousMs;
      state.previousMs = nowMs;
      const inputs = state.bars.map((_, index) => {
        const input = Number(raw[index]);
        return Number.isFinite(input) ? Math.min(Math.max(input, 0), 1) : 0;
      });
      const peak = Math.max(...inputs);
      const floor = followFloor(peak, nowMs, elapsedMs);
      state.floor = floor;

      if (peak >= floor + openMargin) {
        state.isOpen = true;
        state.lastLoudMs = nowMs;
      } else if (peak <= floor + closeMargin && nowMs - state.lastLoudMs >= holdMs) {
        state.isOpen = false;
      }

      const span = Math.max(0.001, 1 - floor);
      state.bars = state.bars.map((shown, index) => {
        const wanted = state.isOpen ? Math.max(0, (inputs[index]! - floor) / span) : 0;
        const level = shown + (wanted - shown) * frameFactor(wanted > shown ? attack : release, elapsedMs);
        return level < deadZone ? 0 : toThousandths(Math.min(level, 1));
      });
      return [...state.bars];
    },
    reset() {
      state = silence();
    },
    floor: () => state.floor ?? 0,
    active: () => state.isOpen,
  };
}
