/** An open work with a project folder in memory, on which tests call operations as a model does. */
import type { PloqSnapshot } from '#schema';
import { openDocument } from '#studio/state/document/openWork.ts';
import { openTestWork } from '#studio/state/saving/testWork.ts';
import { type Files, folderInMemory } from '#studio/state/operations/testFolder.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import { loadStudioApis } from './loadStudioApis.ts';

let callers = 0;

/** Opens a work for a test. It is closed unsaved when the test ends. */
export function openTestStudio(snapshot: PloqSnapshot, files: Files = {}) {
  openTestWork(snapshot);
  const context = createStudioExecutionContext(openDocument.work, {
    // A new caller has read nothing yet, whatever other tests have read in the same module.
    caller: { source: 'agent', id: String(++callers) },
    fs: folderInMemory(files),
  });
  const call = async <Result = Record<string, unknown>>(id: string, parameters: unknown = {}) =>
    (await (await loadStudioApis()).execute(id, parameters, context)) as Result;
  return {
    context,
    files,
    call,
    /** What a model reads of the answer, as JSON. */
    read: async (id: string, parameters: unknown = {}, room = 8000): Promise<string> =>
      JSON.stringify(await (await loadStudioApis()).answer(id, parameters, context, room)) ?? 'null',
    work: context.getSnapshot,
    /** "CODE message" of a call that has to fail. */
    refusal: (id: string, parameters?: unknown): Promise<string> =>
      call(id, parameters).then(
        () => 'succeeded',
        ({ errorCode, message }: { errorCode: string; message: string }) => `${errorCode} ${message}`,
      ),
  };
}
