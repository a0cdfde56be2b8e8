/** The records by which a work says which official extensions it uses. */
import {
  compareVersions,
  parseVersion as parseOfficialVersion,
  type PloqExtensionBinding,
  type PloqOfficialExtension,
} from '#schema';
import {
  type OfficialExtensionCatalog,
  officialExtensionCatalog,
  type OfficialExtensionDefinition,
} from './catalog.ts';

/** Accepts the recorded version or a newer one of the same major version. */
export function isOfficialVersionCompatible(recorded: string, catalog: string): boolean {
  const wanted = parseOfficialVersion(recorded);
  const offered = parseOfficialVersion(catalog);
  return wanted !== undefined && offered?.[0] === wanted[0] && compareVersions(offered, wanted) >= 0;
}

/** One binding for each view that needs no interaction node. */
export function defaultOfficialBindingsFor({ id, views }: OfficialExtensionDefinition): PloqExtensionBinding[] {
  return views
    .filter((view) => view.slot !== 'interaction')
    .map((view) => ({ id: `official:${id}:${view.id}`, viewId: view.id, config: {}, enabled: true }));
}

/** Adds records for the default extensions, which a work's first record would otherwise switch off. */
export function materializeOfficialCatalogDefaults(
  declared: readonly PloqOfficialExtension[],
  catalog: OfficialExtensionCatalog = officialExtensionCatalog,
): PloqOfficialExtension[] {
  if (declared.length === 0) return [];
  const missing = catalog
    .list()
    .filter(({ id, defaultEnabled }) => defaultEnabled && !declared.some((record) => record.id === id));
  return [
    ...declared,
    ...missing.map((definition) => ({
      id: definition.id,
      version: definition.version,
      enabled: true,
      bindings: defaultOfficialBindingsFor(definition),
    })),
  ];
}
