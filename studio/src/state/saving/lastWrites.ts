/** Closing the window or reloading the work waits for these writes. Features with files of their own add theirs. */
export const lastWrites = new Set<() => Promise<unknown>>();

export const finishLastWrites = (): Promise<unknown> => Promise.all([...lastWrites].map((write) => write()));

/** An outside client's request to open another work. The question shows the reason; the signal closes it. */
export interface LeavingRequest {
  reason: string;
  signal: AbortSignal;
}

/** Functions that run before this window leaves its work or edits another picture. False prevents that. */
export const leavingQuestions = new Set<(request?: LeavingRequest) => Promise<boolean>>();

/** Runs all `leavingQuestions` one by one; false as soon as the author wants to stay. */
export async function mayLeave(request?: LeavingRequest): Promise<boolean> {
  for (const ask of leavingQuestions) if (!(await ask(request))) return false;
  return true;
}
