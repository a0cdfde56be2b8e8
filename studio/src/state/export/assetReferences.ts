/** Visits and replaces references to media, in fields and in variables. Unchanged records stay the same objects. */
import {
  ASSET_REFERENCE,
  findAssetById,
  GAME_ASSET_PREFIX,
  logicalAssetPath,
  type PloqSnapshot,
  stageVariableScope,
  type UniversalStageData,
  type VariableValue,
} from '#schema';
import { translate, type TranslateFn } from '#studio/i18n/language.tsx';
import type { BuildAssetsResult } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { mapChanged, withFields } from '../edits/records.ts';
import { visitExtensionSettingAssets } from './extensionSettings.ts';
import { isFullAddress, stageMediaBindings } from './mediaBindings.ts';

/** Gets a reference, and returns the one that replaces it, or nothing to keep it. */
export type ReferenceVisitor = (reference: string, field?: string) => string | null | undefined | void;

/** Visits the asset fields of a record and of everything in it. */
export function walkAssetIdFields<T>(value: T, visit: ReferenceVisitor): T {
  return mapMembers(value, (member, name) => {
    const isReference = typeof member === 'string' && ASSET_REFERENCE.test(name) && member.trim() !== '';
    return isReference ? (visit(member.trim(), name) ?? member) : walkAssetIdFields(member, visit);
  });
}

/** Replaces members of a record or list. If none changes, the same object is returned. */
export function mapMembers<T>(value: T, change: (member: unknown, name: string) => unknown): T {
  if (typeof value !== 'object' || value === null) return value;
  let copy: Record<string, unknown> | undefined;
  for (const [name, member] of Object.entries(value)) {
    const next = change(member, name);
    if (next === member) continue;
    copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string, unknown>;
    copy[name] = next;
  }
  return (copy as T | undefined) ?? value;
}

/** Replaces references in records outside the work, such as copied nodes and presets. */
export function remapDetachedReferences<T>(value: T, map: ReferenceVisitor): T {
  return mapStages(walkAssetIdFields(value, map), (stage) => visitOwnMediaVariables(stage, map));
}

/** Visits the files that media variables name, also in effects and conditions. */
export function visitStageMediaVariableAssets(snapshot: PloqSnapshot, visit: ReferenceVisitor): PloqSnapshot {
  const storyNames = new Set<string>();
  const visited = mapStages(snapshot, (stage) => {
    for (const name of mediaVariablesOf(stage, 'story')) storyNames.add(name);
    return visitOwnMediaVariables(stage, visit);
  });

  const importantInfo = mapChanged(snapshot.variables.importantInfo, (variable) =>
    storyNames.has(variable.name)
      ? withFields(variable, { initialValue: visitMediaValue(variable.initialValue, visit) })
      : variable,
  );
  return withFields(visitGivenValues(visited, storyNames, visit), {
    variables: withFields(snapshot.variables, { importantInfo }),
  });
}

function visitOwnMediaVariables(stage: UniversalStageData, visit: ReferenceVisitor): UniversalStageData {
  const names = mediaVariablesOf(stage, 'own');
  const localVariables = mapChanged(stage.localVariables, (variable) =>
    names.has(variable.name)
      ? withFields(variable, { defaultValue: visitMediaValue(variable.defaultValue, visit) })
      : variable,
  );
  return visitGivenValues(withFields(stage, { localVariables }), names, visit);
}

/** Visits the given variables' values in effects and conditions. Only values with a file extension are references. */
function visitGivenValues<T>(value: T, variableNames: ReadonlySet<string>, visit: ReferenceVisitor): T {
  if (variableNames.size === 0) return value;
  const { variableName } = (value ?? {}) as { variableName?: unknown };
  const isMedia = typeof variableName === 'string' && variableNames.has(stageVariableScope(variableName).name);
  return mapMembers(value, (member, field) => {
    const isFile = isMedia && /^(value|compareValue)$/.test(field) && /\.\w+\s*$/.test(String(member));
    return isFile ? visitMediaValue(member as VariableValue, visit) : visitGivenValues(member, variableNames, visit);
  });
}

function mediaVariablesOf({ entities }: UniversalStageData, owner: 'own' | 'story'): Set<string> {
  const variables = entities.flatMap(stageMediaBindings).map(({ variableName }) => stageVariableScope(variableName));
  return new Set(variables.filter(({ scope }) => (scope === 'local') === (owner === 'own')).map(({ name }) => name));
}

function visitMediaValue(value: VariableValue, visit: ReferenceVisitor): VariableValue {
  if (typeof value !== 'string' || value.trim() === '') return value;
  const isElsewhere = (isFullAddress(value) && !value.startsWith(GAME_ASSET_PREFIX)) || value.startsWith('/');
  return isElsewhere ? value : (visit(value.trim()) ?? value);
}

/** Replaces every stage found anywhere in the value. */
function mapStages<T>(value: T, change: (stage: UniversalStageData) => UniversalStageData): T {
  return isStage(value)
    ? (change(value) as T & UniversalStageData)
    : mapMembers(value, (member) => mapStages(member, change));
}

function isStage(value: unknown): value is UniversalStageData {
  const { entities, localVariables } = (value ?? {}) as Partial<UniversalStageData>;
  return Array.isArray(entities) && Array.isArray(localVariables);
}

/** Replaces references to assets. Media variables may hold an address instead, so they can have a map of their own. */
export function remapAssetReferences(
  snapshot: PloqSnapshot,
  map: ReferenceVisitor,
  mapMediaVariable: ReferenceVisitor = map,
): PloqSnapshot {
  return visitStageMediaVariableAssets(
    visitExtensionSettingAssets(walkAssetIdFields(snapshot, map), map),
    mapMediaVariable,
  );
}

/** Both maps have the path in the project as key. */
export function remapAssetReferencesToResourceIds(
  snapshot: PloqSnapshot,
  resourceIds: ReadonlyMap<string, string>,
  urls?: ReadonlyMap<string, string>,
): PloqSnapshot {
  const idOf = (reference: string) => resourceIds.get(logicalAssetPath(reference));
  return remapAssetReferences(snapshot, idOf, (reference) => urls?.get(logicalAssetPath(reference)) ?? idOf(reference));
}

/** Lists the project's files that the work uses. An asset of the pool counts only if its address is in the project. */
export function collectLocalAssetReferences(snapshot: PloqSnapshot): string[] {
  const { resources, runtimeExtensions = [] } = snapshot;
  const trees = resources ? [resources.images, resources.videos, resources.audios] : [];
  const paths = new Map<string, string | null>();
  const collect = (reference: string) => {
    const id = logicalAssetPath(reference);
    if (paths.has(id)) return;
    const entry = trees.map((tree) => findAssetById(tree, id)).find(Boolean);
    const url = entry?.url?.trim() ?? '';
    const isProjectFile = !entry || url.startsWith(GAME_ASSET_PREFIX);
    paths.set(id, isProjectFile ? logicalAssetPath(url || id) : null);
  };
  walkAssetIdFields(snapshot, collect);
  visitStageMediaVariableAssets(snapshot, collect);
  visitExtensionSettingAssets(snapshot, collect, { isInUse: true });
  for (const { assets, enabled } of runtimeExtensions) {
    if (enabled === false) continue;
    for (const asset of Object.values(assets)) if (asset.trim()) collect(asset.trim());
  }
  return [...new Set(paths.values())].filter((path) => path !== null);
}

// Failed exports

const work = (t: TranslateFn) => t('export_log.project', '工程');

/** Describes the failed files, and the places of the work in which each is used. */
export function describeBuildAssetFailures(snapshot: PloqSnapshot, failures: BuildAssetsResult['failures']): string {
  const places = new Map(failures.map(({ relativePath }): [string, string[]] => [relativePath, []]));
  findPlaces(snapshot, places, [], '');
  const blocks = failures.map(({ relativePath, error }) =>
    [
      translate('export_log.asset', '素材：{relativePath}: {error}', {
        relativePath,
        error: errorText(error),
      }),
      ...places.get(relativePath)!.map((place) => translate('export_log.used', '引用位置：{place}', { place })),
    ].join('\n'),
  );
  return translate('export_log.nothing_was_exported', '构建失败：{n} 个素材导出失败，未生成新的作品数据包。\n{names}', {
    n: failures.length,
    names: blocks.join('\n\n'),
  });
}

function findPlaces(value: unknown, places: ReadonlyMap<string, string[]>, owners: string[], field: string): void {
  if (typeof value === 'string') {
    places.get(logicalAssetPath(value.trim()))?.push(`${owners.join(' → ') || work(translate)} · ${field}`);
  } else if (Array.isArray(value)) {
    value.forEach((item, index) => findPlaces(item, places, owners, `${field}[${index}]`));
  } else if (typeof value === 'object' && value !== null) {
    const { title, label, name } = value as Record<string, unknown>;
    const owner = title || label || name;
    const trail = typeof owner === 'string' && owner.trim() ? [...owners, owner] : owners;
    for (const [key, member] of Object.entries(value)) {
      findPlaces(member, places, trail, field ? `${field}.${key}` : key);
    }
  }
}
