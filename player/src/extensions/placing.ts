/**
 * Decides which extension's view appears in which place. If two views claim a place, the first in the work gets it, and
 * ordinary extensions come before official ones.
 */
import { type ExtensionPlan, isArtifactViewActive, type OfficialExtensionDefinition } from '#core';
import {
  extControlItemId,
  type InteractionResultVariable,
  type PloqExtensionBinding,
  type PloqExtensionView,
  type PloqRuntimeExtension,
  runtimeExtensionDisplayName,
} from '#schema';
import type { Work } from '../host/work.ts';

type DeclaredView = PloqExtensionView & { resultVariables?: InteractionResultVariable[] };

/** An extension for the player: an ordinary one has its `artifact`, an official one the `folder` of its code. */
export interface Extension {
  id: string;
  name: string;
  /** Identifies the version of an ordinary extension's code, so it changes with the code. */
  edition: string;
  views: readonly DeclaredView[];
  bindings: PloqExtensionBinding[];
  capabilities: readonly string[];
  artifact?: PloqRuntimeExtension;
  folder?: string;
}

export interface PlacedView {
  /** Changes when the view has to be mounted anew. */
  key: string;
  extension: Extension;
  view: DeclaredView;
  config: Record<string, unknown>;
  nodeId: string | undefined;
}

export function ordinaryExtension(artifact: PloqRuntimeExtension): Extension {
  const { id, digest, views, bindings, capabilities } = artifact;
  return {
    id,
    name: runtimeExtensionDisplayName(artifact),
    edition: `${id}@${digest}`,
    views,
    bindings,
    capabilities,
    artifact,
  };
}

export function officialExtension(
  definition: OfficialExtensionDefinition,
  bindings: PloqExtensionBinding[],
): Extension {
  const { id, name, views, capabilities, sourceDir: folder } = definition;
  return { id, name, edition: id, views, bindings, capabilities, folder };
}

export function placeView(extension: Extension, view: DeclaredView, binding?: PloqExtensionBinding): PlacedView {
  return {
    key: [extension.edition, view.id, binding?.id].join(':'),
    extension,
    view,
    config: binding?.config ?? extension.artifact?.viewConfigs[view.id] ?? {},
    nodeId: binding?.nodeId?.trim(),
  };
}

/**
 * The bindings that mount a view: all for an interaction, otherwise the view's own, or the first that is for all views.
 */
export function bindingsOf({ bindings }: Extension, view: PloqExtensionView): PloqExtensionBinding[] {
  const active = bindings.filter((binding) => isArtifactViewActive({ bindings: [binding] }, view));
  if (view.slot === 'interaction') return active;
  const own = active.filter(({ viewId }) => viewId === view.id);
  return own.length > 0 ? own : active.slice(0, 1);
}

export function listExtensions({ ordinary, official }: ExtensionPlan): Extension[] {
  return [
    ...ordinary.map(({ artifact }) => ordinaryExtension(artifact)),
    ...official.map(({ definition, views, bindings }) => officialExtension({ ...definition, views }, bindings)),
  ];
}

const placed = new WeakMap<ExtensionPlan, PlacedView[]>();

export function listViews(plan: ExtensionPlan): readonly PlacedView[] {
  if (!placed.has(plan)) placed.set(plan, listExtensions(plan).flatMap(placeViews));
  return placed.get(plan)!;
}

const placeViews = (extension: Extension): PlacedView[] =>
  extension.views.flatMap((view) => bindingsOf(extension, view).map((binding) => placeView(extension, view, binding)));

export const controlIdOf = ({ extension, view }: PlacedView): string => extControlItemId(extension.id, view.id);

export const findEntryView = (plan: ExtensionPlan): PlacedView | undefined =>
  listViews(plan).find(({ view }) => view.slot === 'entry');

/** Whether the view is switched off in its settings, which only the official evidence game offers. */
const isSwitchedOff = ({ extension, config }: PlacedView) => Boolean(extension.folder) && config.enabled === false;

export const findInteractionView = (plan: ExtensionPlan, nodeId: string): PlacedView | undefined =>
  listViews(plan).find((one) => one.view.slot === 'interaction' && one.nodeId === nodeId && !isSwitchedOff(one));

/** The overlays from the bottom to the top, in the author's order; those that the author has not placed go last. */
export function listOverlays({ snapshot, plan }: Work, layer: 'hud' | 'fullscreen'): PlacedView[] {
  const order = snapshot.main.controlLayout?.overlays ?? [];
  const rankOf = (one: PlacedView) =>
    order.includes(controlIdOf(one)) ? order.indexOf(controlIdOf(one)) : order.length;
  return listViews(plan)
    .filter(({ view }) => view.slot === 'overlay' && (view.overlayLayer ?? 'hud') === layer)
    .toSorted((a, b) => rankOf(a) - rankOf(b));
}
