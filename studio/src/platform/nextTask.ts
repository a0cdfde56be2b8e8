/**
 * Long work stops here for a moment, so that the page can answer the author. Timers would do, but come only once a second
 * while the window is out of sight.
 */
export const nextTask = (): Promise<void> =>
  new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
