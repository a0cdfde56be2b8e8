/** The loading screen's data, which an exported build stores apart from the work, so that the screen can show first. */
import { isPlainObject } from './normalizers/schemaSalvage.ts';
import { normalizeLoadingScreen } from './normalizers/loadingScreen.ts';
import { buildBootVariables, type PloqLoadingScreen, PloqLoadingScreenSchema } from './ploq/loading-screen.ts';
import type { PloqSnapshot } from './ploq/main.ts';
import type { VariableValue } from './ploq/reading.ts';
import {
  ASSET_REFERENCE,
  createEmptyPloqResources,
  findAssetById,
  type PloqAssetEntry,
  type PloqAssetFolder,
  PloqAssetKindSchema,
  type PloqResources,
} from './ploq/resources.ts';
import { BOOT_VARIABLES, getSystemVariable, isStageSystemMediaBindingAllowed } from './ploq/system-variables.ts';

export interface LoadingScreenBootstrap {
  loadingScreen: PloqLoadingScreen;
  themes: [];
  /** Only the assets that the screen uses. */
  resources: PloqResources;
  /** The boot's media. An export adds the story's variables. */
  globalVariables: Record<string, VariableValue>;
}

type MapAddress = (address: string) => string;

/** Collects the loading screen and its assets. The mappers rename asset references and addresses for the build. */
export function createLoadingScreenBootstrap(
  { main, resources }: Pick<PloqSnapshot, 'main' | 'resources'>,
  mapReference: MapAddress = (reference) => reference,
  mapResource: MapAddress = mapReference,
): LoadingScreenBootstrap {
  // The screen is completed from the themes and orientation before parsing. Data that still
  // doesn't fit the schema throws here.
  const screen = PloqLoadingScreenSchema.parse(
    normalizeLoadingScreen(main.loadingScreen, main.themes, main.meta.screenOrientation),
  );
  // The cover's id is stored in the work's meta and not in the screen, where only a variable
  // stands for it. It therefore has to be put in the set by hand.
  const coverId = showsCover(screen) ? main.meta.gameCoverAssetId : '';
  const references = new Set(coverId ? [coverId] : []);
  // Has to run before the assets are filtered below, since it fills `references`. The set holds
  // original ids, which are compared with assets that aren't renamed yet.
  const loadingScreen = mapReferences(screen, references, mapReference) as PloqLoadingScreen;

  const urlOf = (asset: PloqAssetEntry | undefined) => {
    // A url that is blank after trimming counts as missing, so `ossKey` takes over.
    const address = asset?.url?.trim() || asset?.ossKey?.trim();
    return address ? mapResource(address) : '';
  };
  const shipped = createEmptyPloqResources();
  for (const kind of PloqAssetKindSchema.options) {
    const tree = resources?.[kind];
    if (!tree) continue;
    const assets = assetsOf(tree)
      .filter(({ id }) => references.has(id))
      .map((asset) => ({ id: mapReference(asset.id), name: asset.name, url: urlOf(asset) }));
    // Folders are flattened, because assets are referred to by id and not by place.
    shipped[kind] = { id: `loading-${kind}`, name: kind, children: [], assets };
  }

  const cover = coverId && resources ? findAssetById(resources.images, coverId) : undefined;
  // Falls back to the mapped id if the cover isn't among the images or has no address. Without a
  // cover id this is an empty string.
  const coverUrl = coverId && (urlOf(cover) || mapReference(coverId));
  // The function takes a full boot state, but progress and label are just filler here: only the
  // variables with a media kind are kept.
  const values = buildBootVariables({ progress: 0, label: '', coverUrl });
  const media = BOOT_VARIABLES.filter(({ mediaKind }) => mediaKind);
  return {
    loadingScreen,
    themes: [],
    resources: shipped,
    globalVariables: Object.fromEntries(media.map(({ name }) => [name, values[name]!])),
  };
}

/**
 * Whether the cover is needed depends on the bindings: one entity whose background is a system
 * variable that may supply an image is enough. The entity's id and visibility play no part.
 */
function showsCover({ stage }: PloqLoadingScreen): boolean {
  return stage.entities.some(({ visual }) => {
    const name = visual.backgroundSourceType === 'variable' ? (visual.backgroundVariableName ?? '') : '';
    return getSystemVariable(name) !== undefined && isStageSystemMediaBindingAllowed(name, 'image');
  });
}

/** Copies a value with its asset references mapped. Adds the original references to `found`. */
function mapReferences(value: unknown, found: Set<string>, map: MapAddress): unknown {
  if (Array.isArray(value)) return value.map((item) => mapReferences(item, found, map));
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => {
      // A member counts as a reference by its name, and only with text in it. A blank string is
      // copied unmapped, so that "no asset" doesn't become a made-up id.
      const isReference = ASSET_REFERENCE.test(name) && typeof member === 'string' && member.trim() !== '';
      if (!isReference) return [name, mapReferences(member, found, map)];
      found.add(member);
      return [name, map(member)];
    }),
  );
}

/**
 * Lists a folder's own assets before those of its subfolders, at any depth.
 */
function assetsOf(folder: PloqAssetFolder): PloqAssetEntry[] {
  return [...folder.assets, ...folder.children.flatMap(assetsOf)];
}
