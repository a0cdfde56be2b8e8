/** Ordinary extensions that have since become official: their bindings move over to the official implementation. */
import type { PloqExtensionBinding, PloqRuntimeExtension } from '#schema';
import {
  type OfficialExtensionCatalog,
  officialExtensionCatalog,
  type OfficialExtensionDefinition,
} from './catalog.ts';
import {
  aliasClaimedTwice,
  aliasWithoutDefinition,
  extensionAdopted,
  type ExtensionPlanDiagnostic,
  viewsMissing,
} from './diagnostics.ts';

/** The official extension that took an ordinary one's place, by the ordinary one's id. */
export type OfficialExtensionAliases = Readonly<Record<string, string>>;

/**
 * With this empty default no artifact is adopted; a caller has to pass `aliases` to get adoptions.
 */
export const OFFICIAL_EXTENSION_ALIASES: OfficialExtensionAliases = Object.freeze({});

export interface BuiltinAdoption {
  definition: OfficialExtensionDefinition;
  sourceArtifactId: string;
  bindings: PloqExtensionBinding[];
}

/**
 * An artifact that was refused appears in `diagnostics` alone, so its id is missing from
 * `adoptedArtifactIds`.
 */
export interface BuiltinAdoptions {
  adoptedArtifactIds: Set<string>;
  adoptions: BuiltinAdoption[];
  diagnostics: ExtensionPlanDiagnostic[];
}

/** The views of an ordinary extension that the official one lacks. */
function viewMismatch(
  artifact: Pick<PloqRuntimeExtension, 'views'>,
  definition: Pick<OfficialExtensionDefinition, 'views'>,
): string[] {
  // Compares ids only and in one direction: extra views of the official extension do not count as
  // a mismatch.
  return artifact.views.map(({ id }) => id).filter((id) => !definition.views.some((view) => view.id === id));
}

/**
 * Walks the artifacts in order and gives each aliased one exactly one diagnostic, whether it is
 * adopted or refused. The order matters, because the first artifact to pass the view check claims
 * the definition.
 */
export function resolveBuiltinAdoptions(
  artifacts: readonly PloqRuntimeExtension[],
  options: { aliases?: OfficialExtensionAliases; catalog?: OfficialExtensionCatalog } = {},
): BuiltinAdoptions {
  const { aliases = OFFICIAL_EXTENSION_ALIASES, catalog = officialExtensionCatalog } = options;
  const adoptions: BuiltinAdoption[] = [];
  const diagnostics: ExtensionPlanDiagnostic[] = [];
  for (const artifact of artifacts) {
    // An absent `enabled` counts as enabled. The own-key test keeps an id such as "constructor"
    // from finding an inherited member of the alias object.
    if (artifact.enabled === false || !Object.hasOwn(aliases, artifact.id)) continue;
    const officialId = aliases[artifact.id]!;
    const definition = catalog.get(officialId);
    const missing = definition ? viewMismatch(artifact, definition) : [];
    if (!definition) {
      diagnostics.push(aliasWithoutDefinition(artifact.id, officialId));
    } else if (missing.length > 0) {
      diagnostics.push(viewsMissing(artifact.id, officialId, missing.join('、')));
    } else if (adoptions.some((adoption) => adoption.definition === definition)) {
      // Only successful adoptions claim a definition, so an artifact refused for its views does
      // not block a later one.
      diagnostics.push(aliasClaimedTwice(artifact.id, officialId));
    } else {
      // Copies each binding one level deep, so setting a field on the copy leaves the artifact's
      // binding alone; nested values such as `config` remain shared.
      const bindings = artifact.bindings.map((binding) => ({ ...binding }));
      adoptions.push({ definition, sourceArtifactId: artifact.id, bindings });
      diagnostics.push(extensionAdopted(artifact.id, officialId));
    }
  }
  return {
    adoptedArtifactIds: new Set(adoptions.map(({ sourceArtifactId }) => sourceArtifactId)),
    adoptions,
    diagnostics,
  };
}
