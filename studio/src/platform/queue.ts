// The queues lie beside the bridge, the one folder that both the page and the main process compile.
export { createQueue, createQueues } from '../../desktop/bridge/queue.ts';
