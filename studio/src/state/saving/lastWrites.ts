/** Features that keep files of their own in the project folder enter here what a closing window has to wait for. */
export const lastWrites = new Set<() => Promise<unknown>>();

export const finishLastWrites = (): Promise<unknown> => Promise.all([...lastWrites].map((write) => write()));
