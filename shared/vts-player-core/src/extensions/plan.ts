/** Decides which extensions a host loads for a work, with which views and bindings. */
import {
  extensionFingerprint,
  type PloqExtensionBinding,
  type PloqExtensionView,
  type PloqOfficialExtension,
  type PloqRuntimeExtension,
  type PloqSnapshot,
} from '#schema';
import {
  activeArtifactViews,
  activeOfficialViews,
  isLegacyReplacementSlot,
  LEGACY_REPLACEMENT_SLOTS,
  LEGACY_REPLACEMENT_SLOTS_SURFACES,
  popupSurface,
} from './activeViews.ts';
import { type BuiltinAdoption, type OfficialExtensionAliases, resolveBuiltinAdoptions } from './adoption.ts';
import {
  type OfficialExtensionCatalog,
  officialExtensionCatalog,
  type OfficialExtensionDefinition,
  type OfficialExtensionView,
} from './catalog.ts';
import {
  type ExtensionPlanDiagnostic,
  nodeTaken,
  officialDeprecated,
  officialTargetUnsupported,
  officialUnknown,
  officialVersionMismatch,
  ordinaryStripped,
  surfaceMissing,
  surfaceTaken,
} from './diagnostics.ts';
import type { HostProfile } from './hostProfiles.ts';
import { defaultOfficialBindingsFor, isOfficialVersionCompatible } from './officialRecords.ts';

export interface ExtensionPlanInput {
  /**
   * Either list may be missing. No official records means the same as an empty list: the catalog
   * defaults apply.
   */
  snapshot: Pick<PloqSnapshot, 'runtimeExtensions' | 'officialExtensions'>;
  profile: HostProfile;
  catalog?: OfficialExtensionCatalog;
  /**
   * Maps the id of an ordinary extension to that of the official one that succeeds it.
   */
  aliases?: OfficialExtensionAliases;
  /** Also plans extensions without an enabled binding, to preview their views. */
  includeUnbound?: boolean;
}

export interface PlannedOfficialExtension {
  definition: OfficialExtensionDefinition;
  /**
   * True in any entry that planOfficial makes, since disabled records are left out.
   */
  enabled: boolean;
  /** Whether the work records the extension, or the catalog adds it. */
  source: 'project' | 'catalog-default';
  /** The views that no ordinary extension replaces. */
  views: OfficialExtensionView[];
  /**
   * Those of the record, or the defaults if it has none, less the bindings that lost their node.
   */
  bindings: PloqExtensionBinding[];
  /**
   * The catalog version if the work has no record of its own.
   */
  recordedVersion: string;
}

export interface PlannedOrdinaryExtension {
  artifact: PloqRuntimeExtension;
  /** Changes with the artifact. */
  revision: string;
  /**
   * Set when the extension has no enabled binding, and absent otherwise.
   */
  previewOnly?: true;
}

export interface ExtensionPlan {
  profile: HostProfile;
  official: PlannedOfficialExtension[];
  ordinary: PlannedOrdinaryExtension[];
  /**
   * Whether an active view of the planned extensions, official or ordinary, fills the entry slot.
   */
  hasEntryView: boolean;
  diagnostics: ExtensionPlanDiagnostic[];
}

/**
 * The order of the steps matters. Adoption comes first because it moves extensions from the
 * ordinary to the official side. Ordinary extensions are settled next, since their views decide
 * which official views are replaced. Nodes are claimed last, ordinary before official. The helpers
 * append to the one diagnostics list that adoption returned, so messages follow the same order.
 */
export function buildExtensionPlan(input: ExtensionPlanInput): ExtensionPlan {
  const { snapshot, profile, catalog = officialExtensionCatalog, aliases } = input;
  const enabled = (snapshot.runtimeExtensions ?? []).filter((extension) => extension.enabled !== false);
  const { adoptedArtifactIds, adoptions, diagnostics } = resolveBuiltinAdoptions(enabled, {
    catalog,
    ...(aliases && { aliases }),
  });

  // The bindings of an adopted extension live on in the official record. Keeping the artifact too
  // would load it twice.
  const artifacts = enabled.filter(({ id }) => !adoptedArtifactIds.has(id));
  const ordinary = planOrdinary(artifacts, input, diagnostics);
  const candidates = officialCandidates(input, catalog, adoptions, diagnostics);
  const official = planOfficial(candidates, profile, ordinary.flatMap(activeArtifactViews), diagnostics);

  // Maps a node id to its first claimant, written as extension:binding. Both passes below share
  // it, so an official binding cannot take a node that an ordinary one holds.
  const claims = new Map<string, string>();
  const plannedOrdinary = ordinary.map((artifact): PlannedOrdinaryExtension => {
    // Read before nodes are claimed, so an extension that loses all its bindings to conflicts is
    // not mistaken for a preview.
    const isPreviewOnly = !hasEnabledBinding(artifact);
    const bindings = claimNodes(artifact, claims, diagnostics);
    // Copies the artifact when bindings were dropped, which leaves the snapshot untouched, and
    // passes the same object on otherwise. The fingerprint is taken afterwards so that the
    // revision covers the bindings actually planned.
    const planned = bindings.length < artifact.bindings.length ? { ...artifact, bindings } : artifact;
    const revision = JSON.stringify(extensionFingerprint(planned));
    return { artifact: planned, revision, ...(isPreviewOnly && { previewOnly: true }) };
  });
  const plannedOfficial = official.map((entry) => ({
    ...entry,
    bindings: claimNodes({ ...entry, id: entry.definition.id }, claims, diagnostics),
  }));

  // Built from the planned lists, so an ordinary extension that the host strips cannot contribute
  // an entry view.
  const activeViews: PloqExtensionView[] = [
    ...plannedOfficial.flatMap(activeOfficialViews),
    ...plannedOrdinary.flatMap(({ artifact }) => activeArtifactViews(artifact)),
  ];
  return {
    profile,
    official: plannedOfficial,
    ordinary: plannedOrdinary,
    hasEntryView: activeViews.some(({ slot }) => slot === 'entry'),
    diagnostics,
  };
}

function hasEnabledBinding({ bindings }: PloqRuntimeExtension): boolean {
  return bindings.some((binding) => binding.enabled);
}

/**
 * Returns nothing for a host that does not execute ordinary extensions, so their views replace no
 * official ones there. Just the extensions that would have run are reported.
 */
function planOrdinary(
  artifacts: PloqRuntimeExtension[],
  { profile, includeUnbound }: ExtensionPlanInput,
  diagnostics: ExtensionPlanDiagnostic[],
): PloqRuntimeExtension[] {
  const wanted = artifacts.filter((artifact) => includeUnbound || hasEnabledBinding(artifact));
  if (profile.ordinary === 'execute') return wanted;
  diagnostics.push(...wanted.map(({ id }) => ordinaryStripped(id, profile.target)));
  return [];
}

interface OfficialCandidate {
  definition: OfficialExtensionDefinition;
  /**
   * Missing if the catalog, not the work, brings the extension in.
   */
  record?: PloqOfficialExtension;
}

/** Lists the candidates in catalog order, then the adopted extensions that are not among them. */
function officialCandidates(
  { snapshot, includeUnbound = false }: ExtensionPlanInput,
  catalog: OfficialExtensionCatalog,
  adoptions: BuiltinAdoption[],
  diagnostics: ExtensionPlanDiagnostic[],
): OfficialCandidate[] {
  // When a work lists an id twice, the later record counts.
  const records = new Map((snapshot.officialExtensions ?? []).map((record) => [record.id, record]));
  // The map holds an id once, so a record that is listed twice is reported once. Disabled records
  // are reported too.
  for (const id of records.keys()) {
    if (!catalog.get(id)) diagnostics.push(officialUnknown(id));
  }

  const candidates = new Map<string, OfficialCandidate>();
  for (const definition of catalog.list()) {
    const record = records.get(definition.id);
    if (record) candidates.set(definition.id, { definition, record });
    else if (includeUnbound || (records.size === 0 && definition.defaultEnabled)) {
      candidates.set(definition.id, { definition });
    }
  }
  for (const { definition, bindings } of adoptions) {
    const { id, version } = definition;
    // A record of the work outranks an adoption, but an adoption replaces a plain default. Setting
    // an existing key keeps its place in the map, so the catalog order survives.
    if (!candidates.get(id)?.record) {
      candidates.set(id, { definition, record: { id, version, enabled: true, bindings } });
    }
  }
  return [...candidates.values()];
}

function planOfficial(
  candidates: OfficialCandidate[],
  { target }: HostProfile,
  ordinaryViews: PloqExtensionView[],
  diagnostics: ExtensionPlanDiagnostic[],
): PlannedOfficialExtension[] {
  const replacedSlots = new Set(ordinaryViews.map(({ slot }) => slot).filter(isLegacyReplacementSlot));
  // A replaced slot provides the surface of the official view it stands for. The set may also hold
  // undefined, for views without a popup, which does no harm because checkSurfaces looks up
  // defined names.
  const ordinarySurfaces = new Set([
    ...[...replacedSlots].map((slot) => LEGACY_REPLACEMENT_SLOTS_SURFACES[slot]),
    ...ordinaryViews.map(popupSurface),
  ]);
  // Maps a popup surface to the first official extension that shows it, in candidate order.
  const owners = new Map<string, string>();

  return candidates.flatMap(({ definition, record }) => {
    const { id, version } = definition;
    // A default has no recorded version to compare. Disabled records pass through this check and
    // the next two as well, so they can leave diagnostics before they are dropped.
    if (record && !isOfficialVersionCompatible(record.version, version)) {
      diagnostics.push(officialVersionMismatch(id, record.version, version));
      return [];
    }
    if (!definition.targets.includes(target)) {
      diagnostics.push(officialTargetUnsupported(id, target));
      return [];
    }
    if (definition.deprecated) diagnostics.push(officialDeprecated(id));

    // Turns the replaced slots that this definition knows into the slots of the views to hide.
    // With module:starchart replaced, the dialog goes and the button stays.
    const hidden = (definition.legacySlots ?? [])
      .filter((slot) => replacedSlots.has(slot))
      .map((slot): string => LEGACY_REPLACEMENT_SLOTS[slot]);
    const views = definition.views.filter((view) => !hidden.includes(view.slot));
    // If nothing is left to show, the ordinary extension has taken over completely, so this is no
    // error and gets no diagnostic.
    if (views.length === 0 || record?.enabled === false) return [];

    const entry: PlannedOfficialExtension = {
      definition,
      enabled: true,
      source: record ? 'project' : 'catalog-default',
      views,
      bindings: record?.bindings.length ? record.bindings : defaultOfficialBindingsFor(definition),
      recordedVersion: record?.version ?? version,
    };
    checkSurfaces(entry, owners, ordinarySurfaces, diagnostics);
    return [entry];
  });
}

/**
 * Reports problems without changing the entry: both extensions stay in the plan when they share a
 * surface.
 */
function checkSurfaces(
  entry: PlannedOfficialExtension,
  owners: Map<string, string>,
  ordinarySurfaces: ReadonlySet<string | undefined>,
  diagnostics: ExtensionPlanDiagnostic[],
): void {
  const { id } = entry.definition;
  const views = activeOfficialViews(entry);
  // A set, so that two views of one extension on the same surface do not conflict with each other.
  // Views without a popup are left out.
  const surfaces = new Set(views.flatMap((view) => popupSurface(view) ?? []));
  for (const surface of surfaces) {
    const owner = owners.get(surface);
    if (owner === undefined) owners.set(surface, id);
    else diagnostics.push(surfaceTaken(id, surface, owner));
  }
  for (const view of views) {
    // A view may open a surface of its own extension or one from an ordinary extension. A surface
    // of another official extension does not count.
    if (view.opens !== undefined && !surfaces.has(view.opens) && !ordinarySurfaces.has(view.opens)) {
      diagnostics.push(surfaceMissing(id, view.id, view.opens));
    }
  }
}

/**
 * Drops enabled interaction bindings that name no node, or a node that is taken: each interaction node shows one view,
 * that of the first binding.
 */
function claimNodes(
  extension: { id: string; views: readonly PloqExtensionView[]; bindings: PloqExtensionBinding[] },
  claims: Map<string, string>,
  diagnostics: ExtensionPlanDiagnostic[],
): PloqExtensionBinding[] {
  const { id, views, bindings } = extension;
  return bindings.filter((binding) => {
    // Trimmed so that " n1 " and "n1" compete for the same node. A node id of blanks alone counts
    // as none.
    const nodeId = binding.nodeId?.trim();
    // A binding without a view id concerns interaction if it names a node and the extension has an
    // interaction view. With a view id, that view must be the interaction one.
    const isForInteraction = views.some(
      (view) =>
        view.slot === 'interaction' && (binding.viewId === undefined ? Boolean(nodeId) : view.id === binding.viewId),
    );
    // Disabled bindings stay in the list but claim nothing, so they never block another extension.
    if (!binding.enabled || !isForInteraction) return true;
    // Dropped without a diagnostic, as there is no node to report a conflict about.
    if (!nodeId) return false;
    const claimant = `${id}:${binding.id}`;
    // The first claimant is stored and later ones read it back. After game:b1 takes n1,
    // ext.vantoro.voice-intent:v1 finds game:b1 as the owner and is refused.
    const owner = claims.get(nodeId) ?? claimant;
    claims.set(nodeId, owner);
    if (owner === claimant) return true;
    diagnostics.push(nodeTaken(id, nodeId, owner, claimant));
    return false;
  });
}
