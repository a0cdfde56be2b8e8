/** Reads from the backend's refusal how many credits the call needs. Undefined if that isn't a finite number. */
export function parseRequiredCredits(body: unknown): number | undefined {
  const required = (body as { requiredCredits?: unknown } | null | undefined)?.requiredCredits;
  return typeof required === 'number' && Number.isFinite(required) ? required : undefined;
}

/** Announces that a call was refused for lack of credits. `AuthProvider` then opens the top-up dialog. */
export function dispatchCreditsLocked(estimatedCredits?: number): void {
  if (typeof window === 'undefined') return;
  const estimatedRequiredCredits = Number.isFinite(estimatedCredits) ? estimatedCredits : undefined;
  window.dispatchEvent(new CustomEvent('vts:credits-locked', { detail: { estimatedRequiredCredits } }));
}
