// How pages name the main process: its types only, since the object itself is there before any page script runs.
import type { VantoroDesktop } from '../desktop/bridge/channels.ts';

export type { VantoroDesktop };
export type * from '../desktop/bridge/records.ts';

declare global {
  /** Absent in a plain browser. */
  var vantoroDesktop: VantoroDesktop | undefined;
}
