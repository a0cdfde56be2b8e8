/** A closing window waits for these writes. Features that keep their own files in the project add theirs. */
export const lastWrites = new Set<() => Promise<unknown>>();

export const finishLastWrites = (): Promise<unknown> => Promise.all([...lastWrites].map((write) => write()));

/** A request to leave the work that isn't the author's. The question shows the reason; the signal closes it. */
export interface LeavingRequest {
  reason: string;
  signal: AbortSignal;
}

/** Questions asked before the work is left. Features add one if they hold edits that only the author can save. */
export const leavingQuestions = new Set<(request?: LeavingRequest) => Promise<boolean>>();

/** Asks these questions one by one; false as soon as the author wants to stay. */
export async function mayLeave(request?: LeavingRequest): Promise<boolean> {
  for (const ask of leavingQuestions) if (!(await ask(request))) return false;
  return true;
}
