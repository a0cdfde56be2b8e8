/** Knows whether the author is moving the view, a node or a connection. Until that ends, cards start no videos. */

const RESUME_DELAY_MS = 150;

let isMoving = false;
let resumeTimer: ReturnType<typeof setTimeout> | undefined;

export function noteCanvasGestureStart(): void {
  clearTimeout(resumeTimer);
  isMoving = true;
}

export function noteCanvasGestureEnd(): void {
  clearTimeout(resumeTimer);
  resumeTimer = setTimeout(() => (isMoving = false), RESUME_DELAY_MS);
}

export function isCanvasGestureMoving(): boolean {
  return isMoving;
}
