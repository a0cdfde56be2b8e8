/** Stores changed bindings in the work, after checking them. */
import { materializeOfficialCatalogDefaults, officialViewResultVariables } from '#core';
import {
  healControlLayout,
  type PloqExtensionBinding,
  type PloqInteraction,
  type PloqOfficialExtension,
  type PloqSnapshot,
  pruneOrphanExtensionResultVariables,
  syncExtensionResultVariables,
} from '#schema';
import { peek } from '#studio/state/edits/records.ts';
import type { CommitMeta, StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { findManaged, inspectManaged, type ManagedExtension, validateChange } from './managed.ts';

export type EditContext = Pick<StudioExecutionContext, 'getSnapshot' | 'commitSnapshotPatch'>;

export type Bindings = PloqExtensionBinding[];

/** Makes several operations one edit: either all of them happen or none, and one undo takes them back. */
export function inOneEdit<Result>(
  context: EditContext,
  meta: CommitMeta,
  run: (context: EditContext) => Result,
): Result {
  let result!: Result;
  context.commitSnapshotPatch((draft) => {
    result = run({ getSnapshot: () => draft, commitSnapshotPatch: (update) => update(draft) });
  }, meta);
  return result;
}

export function mountingMeta(extensionId: string): CommitMeta {
  return { description: `配置运行扩展 ${extensionId}`, operationId: `runtime:${extensionId}` };
}

/** The work has the change; whether a running player has it too isn't known. */
export const COMMITTED = { success: true, persistence: 'snapshot-commit', runtimeState: 'unknown' } as const;

/** Replaces all bindings of an extension, and checks the new ones. */
export function commit(
  context: EditContext,
  extensionId: string,
  change: (managed: ManagedExtension, draft: PloqSnapshot) => Bindings,
  meta?: Partial<CommitMeta>,
) {
  return inOneEdit(context, { ...mountingMeta(extensionId), ...meta }, (edit) => {
    const draft = edit.getSnapshot();
    const knownWarnings = inspectManaged(draft, extensionId);
    const managed = findManaged(draft, extensionId);
    storeBindings(draft, managed, change(managed, draft));
    validateChange(draft, extensionId, knownWarnings);
    if (managed.kind === 'official') {
      draft.officialExtensions = materializeOfficialCatalogDefaults(draft.officialExtensions ?? []);
    }
    followMounts(draft);
    return { ...COMMITTED, extensionId, kind: managed.kind };
  });
}

function storeBindings(draft: PloqSnapshot, { kind, extension, definition }: ManagedExtension, bindings: Bindings) {
  if (kind === 'ordinary') {
    extension.bindings = bindings;
    return;
  }
  // Without bindings, an off-by-default extension needs no record.
  const isNeeded = bindings.length > 0 || definition.defaultEnabled;
  storeOfficialRecord(draft, extension.id, isNeeded ? { ...extension, version: definition.version, bindings } : null);
}

export function storeOfficialRecord(draft: PloqSnapshot, extensionId: string, record: PloqOfficialExtension | null) {
  const kept = record ? [record] : [];
  const records = draft.officialExtensions ?? [];
  const index = records.findIndex(({ id }) => id === extensionId);
  draft.officialExtensions = index === -1 ? [...records, ...kept] : records.toSpliced(index, 1, ...kept);
}

/** Updates what depends on the mounts: the rows of buttons and overlays, and the variables of interactions. */
export function followMounts(draft: PloqSnapshot): void {
  const { controlLayout, healed } = healControlLayout(draft.main, draft.runtimeExtensions);
  if (healed) draft.main.controlLayout = controlLayout;
  syncRuntimeExtensionResultVariables(draft);
}

/** Gives interactions the variables that their mounted views fill, and takes back those of views that are gone. */
function syncRuntimeExtensionResultVariables(draft: PloqSnapshot): void {
  const extensions = [...(draft.runtimeExtensions ?? []), ...(draft.officialExtensions ?? [])];
  const mountedOn = new Set(extensions.flatMap(({ bindings }) => bindings.map(({ nodeId }) => nodeId)));
  const isConcerned = ({ id, stage }: PloqInteraction) =>
    mountedOn.has(id) || stage?.localVariables?.some(({ source }) => source === 'extension');
  const chapters = draft.chapters.filter((chapter) => peek(chapter, 'interactions').some(isConcerned));
  const work = { ...draft, chapters, officialViewResultVariables: officialViewResultVariables() };
  syncExtensionResultVariables(work);
  pruneOrphanExtensionResultVariables(work);
}
