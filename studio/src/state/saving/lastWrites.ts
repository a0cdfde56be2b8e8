/** Features that keep files of their own in the project folder enter here what a closing window has to wait for. */
export const lastWrites = new Set<() => Promise<unknown>>();

export const finishLastWrites = (): Promise<unknown> => Promise.all([...lastWrites].map((write) => write()));

/** Features that hold work which only the author can save enter here how to ask before it is dropped. */
export const leavingQuestions = new Set<() => Promise<boolean>>();

/** False when the author wants to stay. */
export async function mayLeave(): Promise<boolean> {
  for (const ask of leavingQuestions) if (!(await ask())) return false;
  return true;
}
