/** What a model has read is the version that it writes from, however long it thinks. */
import { type EndingType, resolveActiveTheme } from '#schema';
import { getLruEntry, setLruEntry } from '#studio/platform/lru.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';

const MAX_READINGS = 500;
/** By conversation or client, work and name. Of a record the work has another object after each change. */
const readings = new Map<string, unknown>();

const keyOf = (name: string, { projectRoot, caller }: StudioExecutionContext): string =>
  [caller.id, projectRoot, name].join('\n');

/** To be called with what a caller has read whole or in part, and with what it has written. */
export const noteReading = (name: string, content: unknown, context: StudioExecutionContext): void =>
  setLruEntry(readings, keyOf(name, context), content, MAX_READINGS);

/** For what the studio has changed in a text on the caller's behalf. */
export function carryReading(name: string, from: unknown, to: unknown, context: StudioExecutionContext): void {
  if (getLruEntry(readings, keyOf(name, context)) === from) noteReading(name, to, context);
}

/**
 * Whether the caller knows what it writes over, if anything. Refuses once where that has changed since; who then insists
 * overwrites it.
 */
export function knowsContent(name: string, present: unknown, context: StudioExecutionContext): boolean {
  const known = getLruEntry(readings, keyOf(name, context));
  if (present === null || known === undefined || known === present) return known !== undefined;
  readings.delete(keyOf(name, context));
  throw new StudioApiError('CHANGED_SINCE_READ', `${name} 在读取之后有过改动，没有写入。请重新读取，在新的内容上修改`);
}

/** The stages that a tool can only replace whole. */
type WholeStage = 'loading' | EndingType;

const nameOf = (stage: WholeStage) => (stage === 'loading' ? '开始画面' : `默认结局舞台 ${stage}`);

function findStage(stage: WholeStage, context: StudioExecutionContext): unknown {
  const { loadingScreen, themes } = context.getSnapshot().main;
  const found = stage === 'loading' ? loadingScreen : resolveActiveTheme(themes, 'ending')?.endingStage?.[stage];
  return found ?? null;
}

export const noteStage = (stage: WholeStage, context: StudioExecutionContext): void =>
  noteReading(nameOf(stage), findStage(stage, context), context);

/** Stickers that the author has added since the reading would go with the old stage. */
export function replaceStage(stage: WholeStage, context: StudioExecutionContext, replace: () => void): void {
  knowsContent(nameOf(stage), findStage(stage, context), context);
  replace();
  noteStage(stage, context);
}
