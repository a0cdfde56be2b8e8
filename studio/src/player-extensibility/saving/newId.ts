/** Who publishes an extension under a name of their own gives it another id. It stays the one that the work has set up. */
import type { PloqRuntimeExtension, PloqSnapshot } from '#schema';
import { mapMembers } from '#studio/state/export/assetReferences.ts';
import { listDirectoriesOf, settingsFolderOf } from '#studio/state/files/extensionSources.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';

/** Takes the record of a folder over to the id that its manifest has now, unless a copy of the folder has kept the old one. */
export async function followNewId(
  { id, source: { directory } }: PloqRuntimeExtension,
  context: StudioExecutionContext,
): Promise<void> {
  const records = context.getSnapshot().runtimeExtensions ?? [];
  const former = records.find((record) => directory !== undefined && settingsFolderOf(record) === directory)?.id;
  if (former === undefined || records.some((record) => record.id === id)) return;
  if ((await listDirectoriesOf(context, former)).length > 0) return;
  // Undo doesn't reach the manifest either.
  const meta = { description: `保存运行扩展 ${id}`, isLasting: true, isAsked: false };
  context.edit((state) => withExtensionId(state, former, id), meta);
}

function withExtensionId(state: PloqSnapshot, from: string, to: string): PloqSnapshot | null {
  if (!state.runtimeExtensions?.some(({ id }) => id === from)) return null;
  const follow = (value: unknown, name: string): unknown => {
    if (typeof value !== 'string') return mapMembers(value, follow);
    if (name === 'extensionId') return value === from ? to : value;
    // Views in the player's controls, and mounts.
    const kind = ['ext:', 'runtime:'].find((each) => `${value}:`.startsWith(`${each}${from}:`));
    return kind ? kind + to + value.slice(kind.length + from.length) : value;
  };
  const work = mapMembers(state, follow);
  return {
    ...work,
    runtimeExtensions: work.runtimeExtensions?.map((record) => (record.id === from ? { ...record, id: to } : record)),
  };
}
