/** Runs the tasks of each key one after another in the order asked; a failure reaches its caller and holds up nobody. */
export function createQueues(): <T>(key: string, task: () => Promise<T>) => Promise<T> {
  const lastOf = new Map<string, Promise<unknown>>();
  return async (key, task) => {
    const run = (lastOf.get(key) ?? Promise.resolve()).then(task);
    const settled = run.catch(() => undefined);
    lastOf.set(key, settled);
    try {
      return await run;
    } finally {
      if (lastOf.get(key) === settled) lastOf.delete(key);
    }
  };
}
