/** The estimate in a backend's refusal, when it is a real number. */
export function parseRequiredCredits(body: unknown): number | undefined {
  const required = (body as { requiredCredits?: unknown } | null | undefined)?.requiredCredits;
  return typeof required === 'number' && Number.isFinite(required) ? required : undefined;
}

/** Tells the page that a call was refused for lack of credits; the account answers by offering a top-up. */
export function dispatchCreditsLocked(estimatedCredits?: number): void {
  if (typeof window === 'undefined') return;
  const estimatedRequiredCredits = Number.isFinite(estimatedCredits) ? estimatedCredits : undefined;
  window.dispatchEvent(new CustomEvent('vts:credits-locked', { detail: { estimatedRequiredCredits } }));
}
