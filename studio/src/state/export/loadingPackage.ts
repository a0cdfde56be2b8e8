/*
 * Combines a work's snapshot with the files of a build into the data for its loading screen. The
 * built files are first merged into the resource folders, and the bootstrap is created from those
 * merged folders. Then the media variables bound by stage entities get addresses in place of asset
 * ids. Results for local variables go back into the stage, those for story variables into the
 * global variables.
 */
import {
  createLoadingScreenBootstrap,
  findAssetById,
  type LoadingScreenBootstrap,
  type PloqAssetFolder,
  type PloqResources,
  type PloqSnapshot,
  stageVariableScope,
  type VariableValue,
} from '#schema';
import type { BuildAssetsResult } from '#studio/platform/desktopBridge.ts';
import { matchesKindExtension } from '../files/assetKinds.ts';
import { type StageMediaBinding, stageMediaBindings } from './mediaBindings.ts';

type BuildAsset = BuildAssetsResult['entries'][number];

const SHIPPED_KINDS = ['images', 'videos', 'audios', 'lottie', 'pag', 'animation'] as const;

/** Builds the data with which the player shows the loading screen while the work itself is still loading. */
export function buildLoadingBootstrap(payload: PloqSnapshot, assets: readonly BuildAsset[]): LoadingScreenBootstrap {
  // This must come first, since both the bootstrap and the lookup of addresses below need the
  // built files.
  const resources = withBuildAssets(payload.resources, assets);
  const bootstrap = createLoadingScreenBootstrap({ main: payload.main, resources });
  const { stage } = bootstrap.loadingScreen;
  // A value that matches no asset stays as it is, so a variable may also hold an address directly.
  const resolve = ({ kind }: StageMediaBinding, value: string) => findAssetById(resources[kind], value)?.url ?? value;

  const localMedia = new Map<string, string>();
  const globalMedia = new Map<string, string>();
  for (const binding of stage.entities.flatMap(stageMediaBindings)) {
    const { name, scope } = stageVariableScope(binding.variableName);
    // The player sets the boot variables itself.
    if (name.startsWith('__boot_')) continue;
    const value: VariableValue | undefined =
      scope === 'local'
        ? stage.localVariables.find((variable) => variable.name === name)?.defaultValue
        : payload.variables.importantInfo.find((variable) => variable.name === name)?.initialValue;
    // Numbers, booleans and variables that aren't found are skipped and so keep what they had.
    if (typeof value === 'string') (scope === 'local' ? localMedia : globalMedia).set(name, resolve(binding, value));
  }
  const localVariables = stage.localVariables.map((variable) => ({
    ...variable,
    defaultValue: localMedia.get(variable.name) ?? variable.defaultValue,
  }));
  const story = payload.variables.importantInfo.map(({ name, initialValue }) => [name, initialValue]);
  // The order of the global variables matters, as later spreads win: a resolved address replaces
  // the bootstrap's value, which replaces the story's initial value.
  return {
    ...bootstrap,
    loadingScreen: { ...bootstrap.loadingScreen, stage: { ...stage, localVariables } },
    globalVariables: { ...Object.fromEntries(story), ...bootstrap.globalVariables, ...Object.fromEntries(globalMedia) },
  };
}

function withBuildAssets(resources: PloqResources | undefined, assets: readonly BuildAsset[]): PloqResources {
  const folders = SHIPPED_KINDS.map((kind): [string, PloqAssetFolder] => {
    const { id = `build-${kind}`, children = [], assets: own = [] } = resources?.[kind] ?? {};
    // One file can land in two folders: an animation is listed under both images and animation.
    const built = assets
      .filter(({ fileName }) => matchesKind(fileName, kind))
      .map(({ resourceId, fileName }) => ({ id: resourceId, name: fileName, url: `assets/${fileName}` }));
    return [kind, { id, name: kind, children, assets: [...own, ...built] }];
  });
  return { ...resources, ...Object.fromEntries(folders) } as PloqResources;
}

/** Whether a file is of this kind. Animations count as images too, since a sticker's variable may name either. */
const matchesKind = (fileName: string, kind: string): boolean =>
  matchesKindExtension(fileName, kind) || (kind === 'images' && matchesKindExtension(fileName, 'animation'));
