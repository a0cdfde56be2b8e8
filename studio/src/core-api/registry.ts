import { z } from 'zod';
import { isPlainObject } from '#schema';
import { errorText } from '#studio/platform/errorText.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import {
  type StudioApiCategory,
  type StudioApiDefinition,
  StudioApiError,
} from '#studio/state/operations/studioApi.ts';
import { getSaveStatus } from '#studio/state/saving/saveStatus.ts';
import { ignoredFields } from './givenFields.ts';
import { isImageResult, withinRoom } from './modelAnswers.ts';

/** The tool operations by their id, in the order in which they were registered. */
export class StudioApiRegistryImpl {
  readonly #definitions = new Map<string, StudioApiDefinition>();

  register(definition: StudioApiDefinition): void {
    if (this.#definitions.has(definition.id)) throw new Error(`API 标识重复注册：${definition.id}`);
    this.#definitions.set(definition.id, definition);
  }

  registerBatch(definitions: readonly StudioApiDefinition[]): void {
    for (const definition of definitions) this.register(definition);
  }

  get(id: string): StudioApiDefinition | undefined {
    return this.#definitions.get(id);
  }

  getByCategory(category: StudioApiCategory): StudioApiDefinition[] {
    return this.getAllDefinitions().filter((definition) => definition.category === category);
  }

  getAllDefinitions(): StudioApiDefinition[] {
    return [...this.#definitions.values()];
  }

  /** Runs an operation without checking `requiresConfirmation`: the caller has to ask the author. */
  execute(id: string, rawParameters: unknown, context: StudioExecutionContext): Promise<unknown> {
    return this.#run(id, async (definition) => (await runStudioApi(definition, rawParameters, context)).result);
  }

  /** Runs an operation for a model, and cuts the answer to `room` characters. */
  answer(id: string, rawParameters: unknown, context: StudioExecutionContext, room: number): Promise<unknown> {
    return this.#run(id, async (definition) => (await runStudioApi(definition, rawParameters, context)).toModel(room));
  }

  async #run(id: string, run: (definition: StudioApiDefinition) => Promise<unknown>): Promise<unknown> {
    const definition = this.get(id);
    if (!definition) throw new StudioApiError('API_NOT_FOUND', `未找到已注册的 API: ${id}`);
    try {
      return await run(definition);
    } catch (error) {
      if (error instanceof StudioApiError) throw error;
      throw new StudioApiError('EXECUTION_FAILED', `API [${id}] 执行失败: ${errorText(error)}`, error);
    }
  }

  clear(): void {
    this.#definitions.clear();
  }
}

/** Empty until `loadStudioApis` has resolved. */
export const StudioApiRegistry = new StudioApiRegistryImpl();

/** For an unknown key in a record, the error lists the allowed ones. */
const NAMING_KEYS = {
  error: (issue: z.core.$ZodRawIssue) => (issue.code === 'invalid_key' ? issue.issues[0]?.message : undefined),
};

/** Checks the parameters and runs the operation. Its errors aren't wrapped, since callers report them differently. */
export async function runStudioApi(
  definition: StudioApiDefinition,
  rawParameters: unknown,
  context: StudioExecutionContext,
): Promise<{ result: unknown; toModel: (room: number) => unknown }> {
  const parsed = definition.parameters.safeParse(rawParameters ?? {}, NAMING_KEYS);
  if (!parsed.success) throw new Error(`参数校验失败\n${z.prettifyError(parsed.error)}`, { cause: parsed.error });
  const ignored = definition.parameters instanceof z.ZodObject ? ignoredFields(rawParameters, parsed.data) : [];
  // Read before the operation runs, since an edit starts a new attempt to save and resets the status.
  const { status, errorMessage } = getSaveStatus();
  const notSaved = status === 'error' && `作品的修改现在存不到磁盘上，请先告诉作者：${errorMessage}`;
  const result = await definition.execute(parsed.data, context);
  const toModel = (room: number) => {
    if (isImageResult(result)) return result;
    const answer = definition.toModel ? definition.toModel(result, parsed.data, room) : result;
    if (!isPlainObject(answer)) return withinRoom(answer, room);
    // Without these notes, the model would think that all its parameters were used and the change was saved.
    const notes = { ...(notSaved && { notSaved }), ...(ignored.length > 0 && { ignoredParameters: ignored }) };
    return withinRoom({ ...notes, ...answer }, room);
  };
  return { result, toModel };
}
