/** Queues the mounting and dropping of card previews. Mounting is slow, so only two previews are mounted per frame. */
type Job = () => void;

const config = { cullBatchPerFrame: 99, mountBatchPerFrame: 2 };

const cullQueue = new Map<string, Job>();
const mountQueue = new Map<string, Job>();
let isPumpDue = false;

export function requestCull(nodeId: string, job: Job): void {
  mountQueue.delete(nodeId);
  cullQueue.set(nodeId, job);
  ensurePump();
}

export function requestMount(nodeId: string, job: Job): void {
  cullQueue.delete(nodeId);
  mountQueue.set(nodeId, job);
  ensurePump();
}

/** Removes a node's waiting job. With `job` given, removes only this job, not a later one. */
export function cancelFlexJob(nodeId: string, job?: Job): void {
  for (const queue of [cullQueue, mountQueue]) if (!job || queue.get(nodeId) === job) queue.delete(nodeId);
}

function ensurePump(): void {
  if (isPumpDue || cullQueue.size + mountQueue.size === 0) return;
  isPumpDue = true;
  requestAnimationFrame(() => {
    isPumpDue = false;
    run(cullQueue, config.cullBatchPerFrame);
    run(mountQueue, config.mountBatchPerFrame);
    ensurePump();
  });
}

function run(queue: Map<string, Job>, count: number): void {
  for (const [nodeId, job] of [...queue].slice(0, count)) {
    queue.delete(nodeId);
    try {
      job();
    } catch (error) {
      // One card's failure must not keep the others from being drawn.
      reportError(error);
    }
  }
}
