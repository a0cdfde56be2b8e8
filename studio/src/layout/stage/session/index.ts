/** The stage that is open, shared by the stage tab and the inspectors. */
export { findFocusedSticker, getStageSession, type StageSession, useStageSession } from './session.ts';
export { StageTransportController } from './transport.ts';
export { usePlayheadTime, useTransportState } from './usePlayhead.ts';
