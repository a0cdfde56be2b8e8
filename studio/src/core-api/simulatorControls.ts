/** Gives tools access to the open simulator and to the events of the play-through. */
import type { StoryBridgeDriver } from './simulatorProtocol.ts';

export interface SimulatorPlayerControl {
  bridge: StoryBridgeDriver;
  /** The player has the work and takes commands. */
  isReady: () => boolean;
}

interface SimulatorViewportControl {
  /** Shows the whole device, ready to be captured. */
  fit: () => void;
  getDeviceInfo: () => { width: number; height: number };
}

/** Holds one control at a time. Unregistering a control does nothing once another one has replaced it. */
function createSlot<Control>() {
  let current: Control | null = null;
  return {
    get: () => current,
    register: (control: Control): (() => void) => {
      current = control;
      return () => {
        if (current === control) current = null;
      };
    },
  };
}

const player = createSlot<SimulatorPlayerControl>();
const viewport = createSlot<SimulatorViewportControl>();

export const registerSimulatorPlayerControl = player.register;
export const getSimulatorPlayerControl = player.get;
export const registerSimulatorViewportControl = viewport.register;
export const getSimulatorViewportControl = viewport.get;

export interface SimulatorEventRecord {
  type: 'ready' | 'scene' | 'interaction' | 'variables' | 'ended' | 'error';
  detail?: Record<string, unknown>;
  /** In milliseconds. */
  at: number;
}

const MAX_EVENTS = 200;
let events: SimulatorEventRecord[] = [];

export function pushSimulatorEvent(event: Omit<SimulatorEventRecord, 'at'>): void {
  events = [...events, { ...event, at: Date.now() }].slice(-MAX_EVENTS);
}

/** Oldest first. */
export const getSimulatorEvents = (since = 0): SimulatorEventRecord[] => events.filter(({ at }) => at >= since);

export const SIMULATOR_CAPTURE_PREPARE_EVENT = 'vts:simulator-capture-prepare';

export function dispatchSimulatorCapturePrepare(): void {
  if (typeof window !== 'undefined') window.dispatchEvent(new CustomEvent(SIMULATOR_CAPTURE_PREPARE_EVENT));
}
