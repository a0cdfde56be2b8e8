/**
 * Waits for the browser's next task, so that the page can handle input during a long calculation. Uses a message
 * instead of a timer, since browsers fire timers only once a second in a hidden window.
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
