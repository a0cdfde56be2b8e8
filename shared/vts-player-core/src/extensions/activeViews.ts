/** Finds the views of an extension that its bindings put on the screen. */
import {
  OFFICIAL_SURFACE_CHAPTERS,
  OFFICIAL_SURFACE_STARMAP,
  type PloqExtensionBinding,
  type PloqExtensionSlot,
  type PloqExtensionView,
  type PloqRuntimeExtension,
  type PloqSnapshot,
} from '#schema';
import type { LegacyReplacementSlot, OfficialExtensionView } from './catalog.ts';

/** The slot of the official view that each legacy slot replaces. The next table has the view's surface. */
export const LEGACY_REPLACEMENT_SLOTS = {
  'module:starchart': 'modal',
  'module:chapterList': 'modal',
} as const satisfies Record<LegacyReplacementSlot, PloqExtensionSlot>;

export const LEGACY_REPLACEMENT_SLOTS_SURFACES = {
  'module:starchart': OFFICIAL_SURFACE_STARMAP,
  'module:chapterList': OFFICIAL_SURFACE_CHAPTERS,
} as const satisfies Record<LegacyReplacementSlot, string>;

export function isLegacyReplacementSlot(slot: PloqExtensionSlot): slot is LegacyReplacementSlot {
  return Object.hasOwn(LEGACY_REPLACEMENT_SLOTS, slot);
}

type View = Pick<PloqExtensionView, 'id' | 'slot'>;

function isViewActive(bindings: readonly PloqExtensionBinding[], view: View): boolean {
  return bindings.some(
    ({ enabled, viewId, nodeId }) =>
      enabled &&
      (viewId === undefined || viewId === view.id) &&
      // An interaction view shows only at the node that its binding names.
      (view.slot !== 'interaction' || Boolean(nodeId?.trim())),
  );
}

export function isArtifactViewActive(artifact: Pick<PloqRuntimeExtension, 'bindings'>, view: View): boolean {
  return isViewActive(artifact.bindings, view);
}

export function activeArtifactViews(artifact: Pick<PloqRuntimeExtension, 'bindings' | 'views'>): PloqExtensionView[] {
  return artifact.views.filter((view) => isArtifactViewActive(artifact, view));
}

interface OfficialViews {
  enabled: boolean;
  views: OfficialExtensionView[];
  bindings: PloqExtensionBinding[];
}

function isOfficialViewActive(entry: Omit<OfficialViews, 'views'>, view: View): boolean {
  return entry.enabled && isViewActive(entry.bindings, view);
}

export function activeOfficialViews(entry: OfficialViews): OfficialExtensionView[] {
  return entry.views.filter((view) => isOfficialViewActive(entry, view));
}

/** The surface of a modal or drawer, else undefined. */
export function popupSurface({ id, slot, surface }: PloqExtensionView): string | undefined {
  return slot === 'modal' || slot === 'drawer' ? (surface ?? id) : undefined;
}

/** The official modules that the work's own extensions replace as a whole. */
export function activeModuleReplacementSlots(
  snapshot: Pick<PloqSnapshot, 'runtimeExtensions'>,
): Set<LegacyReplacementSlot> {
  const enabled = (snapshot.runtimeExtensions ?? []).filter((extension) => extension.enabled !== false);
  return new Set(
    enabled
      .flatMap(activeArtifactViews)
      .map(({ slot }) => slot)
      .filter(isLegacyReplacementSlot),
  );
}
