import type { TaskEvent } from '#studio/platform/desktopBridge.ts';

export const isTaskEventBusAvailable = (): boolean => Boolean(globalThis.vantoroDesktop?.onTaskEvent);

/** Calls the handler for each event of a topic. Returns a function that stops this. Plain browsers get no events. */
export function subscribeTaskTopic(topic: string, handler: (event: TaskEvent) => void): () => void {
  const stop = globalThis.vantoroDesktop?.onTaskEvent?.((event) => {
    if (event.topic === topic) handler(event);
  });
  return () => stop?.();
}
