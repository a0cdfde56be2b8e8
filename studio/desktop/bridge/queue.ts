export type Queue = <T>(task: () => Promise<T>) => Promise<T>;

/** Runs tasks one after another in the order asked; each caller gets its own outcome, and a failure holds up nobody. */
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
  /** Settles when everything that has been asked for until now is done. */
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
