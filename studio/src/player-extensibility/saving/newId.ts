/** Keeps an extension's mounts and settings when the id in its manifest changes. */
import type { PloqRuntimeExtension, PloqSnapshot } from '#schema';
import { mapMembers } from '#studio/state/export/assetReferences.ts';
import { listDirectoriesOf, settingsFolderOf } from '#studio/state/files/extensionSources.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';

/** Gives an extension's record the manifest's new id, unless a copy of its folder still has the old id. */
export async function followNewId(
  { id, source: { directory } }: PloqRuntimeExtension,
  context: StudioExecutionContext,
): Promise<void> {
  const records = context.getSnapshot().runtimeExtensions ?? [];
  const former = records.find((record) => directory !== undefined && settingsFolderOf(record) === directory)?.id;
  if (former === undefined || records.some((record) => record.id === id)) return;
  if ((await listDirectoriesOf(context, former)).length > 0) return;
  // The edit is lasting, since an undo doesn't change the manifest back.
  const meta = { description: `保存运行扩展 ${id}`, undo: 'lasting', save: 'yields' } as const;
  context.edit((state) => withExtensionId(state, former, id), meta);
}

function withExtensionId(state: PloqSnapshot, from: string, to: string): PloqSnapshot | null {
  if (!state.runtimeExtensions?.some(({ id }) => id === from)) return null;
  const follow = (value: unknown, name: string): unknown => {
    if (typeof value !== 'string') return mapMembers(value, follow);
    if (name === 'extensionId') return value === from ? to : value;
    // "ext:" begins the ids of views in the player's controls, "runtime:" those of an extension's first mounts.
    const kind = ['ext:', 'runtime:'].find((each) => `${value}:`.startsWith(`${each}${from}:`));
    return kind ? kind + to + value.slice(kind.length + from.length) : value;
  };
  const work = mapMembers(state, follow);
  return {
    ...work,
    runtimeExtensions: work.runtimeExtensions?.map((record) => (record.id === from ? { ...record, id: to } : record)),
  };
}
