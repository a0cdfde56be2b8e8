import { restoreCodeCheckpoint } from '#studio/core-api/code-files/checkpoints.ts';
import { listDevExtensions } from '#studio/extensibility/lifecycle/devExtensions.ts';
import { translate } from '#studio/i18n/language.tsx';
import * as RuntimeExtensionService from '#studio/player-extensibility/mounts/runtimeExtensionService.ts';
import type { OpenWork } from '#studio/state/document/openWork.ts';
import { createStudioExecutionContext } from '#studio/state/operations/workContext.ts';
import type { SourceRestore } from './marks.ts';

/**
 * Restores extension sources. Gives a function that removes from the work the extensions whose folders are gone now:
 * else they would keep playing, and bring their sources back at the next opening.
 */
export async function restoreSources(work: OpenWork, restores: readonly SourceRestore[]): Promise<() => void> {
  const root = work.projectRoot ?? '';
  const saved = (work.current?.runtimeExtensions ?? []).filter(({ source }) => source.channel !== 'installed');
  const withFolder = async () => {
    const folders = saved.length > 0 ? await listDevExtensions(root) : [];
    return saved.filter(({ id }) => folders.some(({ manifest }) => manifest.id === id));
  };
  const before = await withFolder();
  // Restores the oldest state last, so that it wins for a renamed folder, which may be in two states.
  for (const { checkpoint, folders } of restores.toReversed()) {
    if (!(await restoreCodeCheckpoint(root, checkpoint, folders)))
      throw new Error(translate('agent_sidebar.code_not_restored', '代码文件未能还原'));
  }
  const after = await withFolder();
  return () => {
    const context = createStudioExecutionContext(work, { caller: { source: 'ui' } });
    for (const record of before) if (!after.includes(record)) RuntimeExtensionService.remove(record.id, context);
  };
}
