/** The stage that is open, shared by the stage tab and the inspectors. */
export type { StageOperations } from './operations.ts';
export {
  findFocusedSticker,
  getStageSession,
  type StageSession,
  subscribeStageSession,
  useStageSession,
} from './session.ts';
export { StageTransportController, type StageTransportState } from './transport.ts';
export { usePlayheadTime, useTransportState } from './usePlayhead.ts';
