// The queues are in the bridge's folder, since both the page and the main process may import from there.
export { createQueue, createQueues } from '../../desktop/bridge/queue.ts';
