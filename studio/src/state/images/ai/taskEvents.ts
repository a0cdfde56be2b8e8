/** Hands the backend's task events to those who wait for their topic. */
import type { TaskEvent } from '#studio/platform/desktopBridge.ts';

export const isTaskEventBusAvailable = (): boolean => Boolean(globalThis.vantoroDesktop?.onTaskEvent);

/** Gives the way to stop. Without the desktop application nothing is ever heard. */
export function subscribeTaskTopic(topic: string, handler: (event: TaskEvent) => void): () => void {
  const stop = globalThis.vantoroDesktop?.onTaskEvent?.((event) => {
    if (event.topic === topic) handler(event);
  });
  return () => stop?.();
}
