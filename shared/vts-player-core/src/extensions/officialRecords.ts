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

/** A host may be newer than the work within the same major version, never older. */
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

/**
 * Adds the extensions that are on by default to a work's records. Only a work without records uses them unrecorded, so
 * its first record would switch them off.
 */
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
