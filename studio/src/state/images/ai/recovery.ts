/** Stores the layers of paid separations that ended while no studio was waiting for them. */
import { AuthRequiredError, fetchRecoverableTasks, type RecoverableAiTask } from './decompose.ts';
import { deliverLayers, isTaskHandled } from './delivery.ts';

export interface RecoverySummary {
  /** `recovered`, `failed` and `expired` are numbers of tasks. */
  recovered: number;
  failed: number;
  expired: number;
  /** All tasks that the backend lists, also those that still run. */
  tasks: RecoverableAiTask[];
}

const inflightRecovery = new Map<string, Promise<RecoverySummary>>();
const expiredTaskIds = new Set<string>();

/** Runs one recovery at a time in a project. An unreachable backend counts as having no tasks. */
export function recoverPendingTasks(projectRoot: string): Promise<RecoverySummary> {
  const run =
    inflightRecovery.get(projectRoot) ?? recover(projectRoot).finally(() => inflightRecovery.delete(projectRoot));
  inflightRecovery.set(projectRoot, run);
  return run;
}

async function recover(projectRoot: string): Promise<RecoverySummary> {
  const tasks = await fetchRecoverableTasks().catch((error: unknown) => {
    if (!(error instanceof AuthRequiredError)) console.debug('[aiLayers] 未能查询待领取的任务:', error);
    return [];
  });
  const summary = { recovered: 0, failed: 0, expired: 0, tasks };
  for (const { taskId, modelKey, status, stage, assetPaths, layerImages, expiresAt, ...task } of tasks) {
    if (status !== 'succeeded' || stage === 'delivered' || assetPaths?.length || !layerImages?.length) continue;
    if (isTaskHandled(taskId) || expiredTaskIds.has(taskId)) continue;
    if ((expiresAt ?? Infinity) <= Date.now()) {
      expiredTaskIds.add(taskId);
      summary.expired++;
      continue;
    }
    const sourceName = task.sourceName?.trim() || '图层任务';
    const nameOf = (index: number) => (index === 0 ? sourceName : `${sourceName}-${index}`);
    const { isClaimed } = await deliverLayers({ taskId, modelKey, layerImages, projectRoot, sourceName, nameOf });
    summary[(await isClaimed) ? 'recovered' : 'failed']++;
  }
  return summary;
}
