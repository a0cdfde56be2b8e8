export type Queue = <T>(task: () => Promise<T>) => Promise<T>;

/**
 * Runs tasks one after another, in the order of the calls. A failed task rejects for its caller, and the next one still
 * runs. A task must not wait for another one of its own queue: neither would ever end.
 */
export function createQueue(): Queue {
  let last: Promise<unknown> = Promise.resolve();
  return (task) => {
    const run = last.then(task);
    last = run.catch(() => undefined);
    return run;
  };
}

export interface Queues {
  <T>(key: string, task: () => Promise<T>): Promise<T>;
  /** Settles when all tasks queued until now are done. */
  idle(): Promise<unknown>;
}

/** One queue for each key, kept only while it has tasks. */
export function createQueues(): Queues {
  const queues = new Map<string, { run: Queue; waiting: number }>();
  const inOrder = async <T>(key: string, task: () => Promise<T>): Promise<T> => {
    const queue = queues.get(key) ?? { run: createQueue(), waiting: 0 };
    queues.set(key, queue);
    queue.waiting++;
    try {
      return await queue.run(task);
    } finally {
      if (--queue.waiting === 0) queues.delete(key);
    }
  };
  const idle = () => Promise.all([...queues.values()].map(({ run }) => run(async () => {})));
  return Object.assign(inOrder, { idle });
}
