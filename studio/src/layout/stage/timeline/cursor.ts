import type { StageTransportController } from '../session/transport.ts';

/** How many seconds the cursor may run ahead of the last reported time. */
const MAX_LEAD_SEC = 0.12;
/** A reported time that differs from the clock by more seconds than this is a seek. */
const JUMP_SEC = 0.2;

/** Calls `show` with the cursor's time, smoothly between the transport's reports. Returns an unsubscribe function. */
export function followPlayhead(transport: StageTransportController, show: (seconds: number) => void): () => void {
  let reported = transport.getTime();
  let reportedAt = performance.now();
  let shown = reported;
  let frame = 0;

  const glide = () => {
    const lead = Math.min(MAX_LEAD_SEC, (performance.now() - reportedAt) / 1000);
    show((shown = Math.min(transport.getDuration(), Math.max(shown, reported + lead))));
    frame = requestAnimationFrame(glide);
  };
  const stopHearingTime = transport.subscribeTime((time) => {
    const step = time - reported;
    const isJump = step < -0.001 || Math.abs(step - (performance.now() - reportedAt) / 1000) > JUMP_SEC;
    reported = time;
    reportedAt = performance.now();
    if (isJump || !transport.isPlaying()) show((shown = time));
  });
  const stopHearingState = transport.subscribeState(({ isPlaying }) => {
    if (isPlaying && frame) return;
    cancelAnimationFrame(frame);
    reportedAt = performance.now();
    frame = isPlaying ? requestAnimationFrame(glide) : 0;
    show((shown = transport.getTime()));
  });
  return () => {
    stopHearingTime();
    stopHearingState();
    cancelAnimationFrame(frame);
  };
}
