/** Adds the stage variables in which mounted extension views report results, and removes them with the views. */
import { type InteractionResultVariable, toStageResultVariable } from '../ploq/extension-config.ts';
import type { PloqExtensionBinding, PloqRuntimeExtension } from '../ploq/extensions.ts';
import type { PloqInteraction } from '../ploq/interaction.ts';
import type { PloqSnapshot } from '../ploq/main.ts';
import { type UniversalStageData, UniversalStageDataSchema } from '../ploq/stage.ts';
import { isPlainObject } from './schemaSalvage.ts';

export interface ResultVariableMount {
  variable: InteractionResultVariable;
  extensionId: string;
  viewId: string;
}

/** Lists the result variables of the views mounted on an interaction. The first declaration of a name counts. */
export function resolveMountedResultVariables(
  snapshot: PloqSnapshot | null | undefined,
  nodeId: string | null | undefined,
): ResultVariableMount[] {
  // Each mounted name is kept once, and the returned order is the order of first mounting, which
  // is also the order in which new variables are appended to a stage.
  if (!snapshot || !nodeId) return [];
  const mounts = new Map<string, ResultVariableMount>();
  // A name that is already taken is skipped, so the order of the loops below decides who wins.
  // Runtime extensions go before official ones, then the order of extensions, bindings and views
  // counts. If two views of one extension both declare `score`, the label and type of the first
  // are used.
  const mount = (extensionId: string, viewId: string, variables: readonly InteractionResultVariable[] | undefined) => {
    for (const variable of variables ?? []) {
      if (!mounts.has(variable.name)) mounts.set(variable.name, { variable, extensionId, viewId });
    }
  };
  for (const extension of records(snapshot.runtimeExtensions)) {
    for (const binding of activeBindings(extension, nodeId)) {
      for (const { id } of interactionViews(extension, binding)) {
        mount(extension.id, id, own(extension.viewResultVariables, id));
      }
    }
  }
  for (const extension of records(snapshot.officialExtensions)) {
    // The view ids of official extensions are the keys of this map, so unlike runtime views they
    // aren't checked for the `interaction` slot.
    const views = Object.entries(own(snapshot.officialViewResultVariables, extension.id) ?? {});
    for (const binding of activeBindings(extension, nodeId)) {
      for (const [viewId, variables] of views) {
        // A binding without a `viewId` mounts all the views of its extension; otherwise only the
        // named one counts.
        if (!binding.viewId || binding.viewId === viewId) mount(extension.id, viewId, variables);
      }
    }
  }
  return [...mounts.values()];
}

function interactionViews(
  extension: PloqRuntimeExtension,
  binding: PloqExtensionBinding,
): PloqRuntimeExtension['views'] {
  return records(extension.views).filter(
    ({ id, slot }) => slot === 'interaction' && (!binding.viewId || binding.viewId === id),
  );
}

function activeBindings(
  extension: { enabled: boolean; bindings: PloqExtensionBinding[] },
  nodeId: string,
): PloqExtensionBinding[] {
  // Only an explicit `false` switches an extension or a binding off, so a record that lacks the
  // flag still counts as active.
  if (extension.enabled === false) return [];
  return records(extension.bindings).filter((binding) => binding.enabled !== false && binding.nodeId === nodeId);
}

/** Gives every interaction the variables of its mounted views. Changes the stages in place. */
export function syncExtensionResultVariables(snapshot: PloqSnapshot): void {
  for (const interaction of interactionsOf(snapshot)) {
    const mounts = resolveMountedResultVariables(snapshot, interaction.id);
    // Leaving here keeps interactions without mounted views untouched: `ensureStage` would
    // otherwise give each of them an empty stage.
    if (mounts.length === 0) continue;
    const { localVariables } = ensureStage(interaction);
    for (const { variable, extensionId, viewId } of mounts) {
      const declared = toStageResultVariable({
        ...variable,
        description: variable.description ?? '',
        extensionId,
        viewId,
      });
      // The name alone identifies a variable on a stage. An extension's entry is overwritten where
      // it stands, so a changed label arrives without moving it in the list. An entry from any
      // other source, such as one of the author's with the same name, keeps its values.
      const present = localVariables.find(({ name }) => name === variable.name);
      if (!present) localVariables.push(declared);
      else if (present.source === 'extension') Object.assign(present, declared);
    }
  }
}

/** Removes the variables of views that are no longer mounted. Changes the stages in place. */
export function pruneOrphanExtensionResultVariables(snapshot: PloqSnapshot): void {
  for (const { id, stage } of interactionsOf(snapshot)) {
    if (!id || !stage || !records(stage.localVariables).some(({ source }) => source === 'extension')) continue;
    // Mounts are compared by name, not by view: a variable stays as long as some mounted view
    // declares its name. Running the sync first makes such an entry point to the view that now
    // provides it.
    const mounted = new Set(resolveMountedResultVariables(snapshot, id).map(({ variable }) => variable.name));
    stage.localVariables = stage.localVariables.filter(
      ({ source, name }) => source !== 'extension' || mounted.has(name),
    );
  }
}

function ensureStage(interaction: PloqInteraction): UniversalStageData {
  // The stage is attached to the interaction itself, so what the caller pushes into
  // `localVariables` ends up in the snapshot.
  if (!isPlainObject(interaction.stage)) interaction.stage = UniversalStageDataSchema.parse({});
  if (!Array.isArray(interaction.stage.localVariables)) interaction.stage.localVariables = [];
  return interaction.stage;
}

function interactionsOf(snapshot: PloqSnapshot): PloqInteraction[] {
  return records(snapshot.chapters).flatMap((chapter) => records(chapter.interactions));
}

/** Keeps only the objects of a list: snapshots may not be validated yet. */
function records<T>(list: readonly T[] | undefined): T[] {
  return Array.isArray(list) ? (list as T[]).filter((record) => isPlainObject(record)) : [];
}

function own<T>(map: Record<string, T> | undefined, key: string): T | undefined {
  // Ids come from the data, so an id such as `constructor` must not find a member inherited from
  // the object prototype.
  return map && Object.hasOwn(map, key) ? map[key] : undefined;
}
