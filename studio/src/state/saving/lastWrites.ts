/** Features that keep files of their own in the project folder enter here what a closing window has to wait for. */
export const lastWrites = new Set<() => Promise<unknown>>();

export const finishLastWrites = (): Promise<unknown> => Promise.all([...lastWrites].map((write) => write()));

/** Somebody else's wish to leave the work: the question tells of it, and is withdrawn with the signal. */
export interface LeavingRequest {
  reason: string;
  signal: AbortSignal;
}

/** Features that hold work which only the author can save enter here how to ask before it is dropped. */
export const leavingQuestions = new Set<(request?: LeavingRequest) => Promise<boolean>>();

/** False when the author wants to stay. */
export async function mayLeave(request?: LeavingRequest): Promise<boolean> {
  for (const ask of leavingQuestions) if (!(await ask(request))) return false;
  return true;
}
