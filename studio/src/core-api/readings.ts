/** What a model has read of a text is the version that it writes from, however long it thinks. */
import { getLruEntry, setLruEntry } from '#studio/platform/lru.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';

const MAX_READINGS = 500;
/** By caller and path. */
const readings = new Map<string, string>();

const keyOf = (path: string, { projectRoot, caller }: StudioExecutionContext): string =>
  [caller.taskId ?? caller.id, projectRoot, path].join('\n');

/** To be called with what a caller has read whole or in part, and with what it has written. */
export const noteReading = (path: string, text: string, context: StudioExecutionContext): void =>
  setLruEntry(readings, keyOf(path, context), text, MAX_READINGS);

/** Whether the caller knows what the file holds. Refuses once where that has changed since; who then insists overwrites it. */
export function knowsText(path: string, present: string | null, context: StudioExecutionContext): boolean {
  const known = getLruEntry(readings, keyOf(path, context));
  if (known === undefined || known === present) return known !== undefined;
  readings.delete(keyOf(path, context));
  throw new StudioApiError(
    'CHANGED_SINCE_READ',
    `${path} 在读取之后被作者改动过，没有写入。请重新读取，在新的内容上修改`,
  );
}
