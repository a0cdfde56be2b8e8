/** Finds the view or the part of the player that a module's name stands for. */
import {
  getOfficialExtension,
  type ModuleAddress,
  type ModuleProgress,
  OFFICIAL_CHAPTERS_ID,
  OFFICIAL_STARCHART_ID,
  parseExtensionModuleToken,
} from '#core';
import {
  bindingsOf,
  type Extension,
  findEntryView,
  listViews,
  officialExtension,
  ordinaryExtension,
  type PlacedView,
  placeView,
} from '../extensions/placing.ts';
import type { Work } from '../host/work.ts';
import type { StoryTopology, StoryWay } from '../story/dataSource.ts';

/**
 * What to show for a module's name. Failures are a kind of their own, so `findModule` returns a
 * message instead of throwing when an extension or view is not found.
 */
export type Module =
  /** `isNamed`: the studio asked for an extension's view, not for a part of the player. */
  | { kind: 'view'; placed: PlacedView; isNamed: boolean }
  | { kind: 'controls' | 'overlays' | 'escape' | 'loading' | 'play' }
  | { kind: 'error'; message: string };

export function findModule(work: Work, { module: name, target }: ModuleAddress): Module {
  const inSlot = (slot: string) => listViews(work.plan).find(({ view }) => view.slot === slot);
  // Passes undefined on, so that each case can name its own fallback after `??`.
  const show = (placed: PlacedView | undefined, isNamed = false): Module | undefined =>
    placed && { kind: 'view', placed, isNamed };
  const official = (id: string, viewId: string) => findView(findExtension(work, id)!, viewId, target);
  switch (name) {
    case 'starchart':
      return show(official(OFFICIAL_STARCHART_ID, 'starmap'))!;
    case 'chapterList':
      // The plain name prefers a view that an extension has put in the slot, and falls back to the
      // official list. The names with `module:` below ask for the replacement itself, so without
      // one they give an error.
      return show(inSlot('module:chapterList') ?? official(OFFICIAL_CHAPTERS_ID, 'list'))!;
    case 'module:starchart':
    case 'module:chapterList':
      return show(inSlot(name), true) ?? cannotShow(name, '没有扩展替换它');
    case 'entryPage':
      return show(findEntryView(work.plan)) ?? { kind: 'loading' };
    case 'controlBar':
      return { kind: 'controls' };
    case 'overlayStage':
      return { kind: 'overlays' };
    case 'escapeDialog':
      return { kind: 'escape' };
    case 'work.play':
      return { kind: 'play' };
  }
  // Any other name must be a token for an extension's view. If it can't be parsed, the error shows
  // the name as it was given.
  const token = parseExtensionModuleToken(name);
  const extension = token && findExtension(work, token.extensionId);
  if (!extension) return cannotShow(token?.extensionId ?? name);
  // Only an explicit false counts as switched off; an extension without an artifact goes on.
  if (extension.artifact?.enabled === false) return cannotShow(extension.name, '扩展已停用');
  const placed = findView(extension, token.viewId, target);
  return show(placed, true) ?? cannotShow([extension.name, token.viewId].filter(Boolean).join(' · '));
}

function cannotShow(name: string, reason?: string): Module {
  return { kind: 'error', message: `播放器无法显示「${name}」${reason ? `：${reason}` : ''}` };
}

/** Finds official extensions even when the work has switched them off. */
export function findExtension({ snapshot }: Work, extensionId: string): Extension | undefined {
  // The work's own extensions come first, so one with the id of an official extension takes its
  // place.
  const artifact = snapshot.runtimeExtensions?.find(({ id }) => id === extensionId);
  if (artifact) return ordinaryExtension(artifact);
  const definition = getOfficialExtension(extensionId);
  // If an official extension is listed more than once, the last entry counts. If it isn't listed,
  // it still gets found, with no bindings.
  const bindings = snapshot.officialExtensions?.findLast(({ id }) => id === extensionId)?.bindings ?? [];
  return definition && officialExtension(definition, bindings);
}

/** Finds a view, with the settings of the binding or node that the target names, or else of its first binding. */
function findView(
  extension: Extension,
  viewId: string | null,
  target: ModuleAddress['target'],
): PlacedView | undefined {
  const named = extension.bindings.find(({ id }) => 'bindingId' in target && id === target.bindingId);
  // An explicit view id wins over the view of the named binding. With neither, the condition below
  // accepts the extension's first view.
  const wanted = viewId ?? named?.viewId;
  const view = extension.views.find(({ id }) => !wanted || id === wanted);
  if (!view) return undefined;
  const bindings = bindingsOf(extension, view);
  const onNode = bindings.find(({ nodeId }) => 'nodeId' in target && nodeId === target.nodeId);
  // The named binding comes first, then one on the target's node, then the view's first. A view
  // without bindings is still placed, with undefined here.
  return placeView(extension, view, named ?? onNode ?? bindings[0]);
}

/**
 * Lays the patch over the view's settings in a copy. The merge is shallow: a nested object in the
 * patch replaces the old one whole. Other kinds of module come back unchanged.
 */
export function withSettings(module: Module, patch: Record<string, unknown>): Module {
  if (module.kind !== 'view') return module;
  return { ...module, placed: { ...module.placed, config: { ...module.placed.config, ...patch } } };
}

/** Adds the extension of the shown view to a work that has not mounted it yet. */
export function withShown(work: Work, module: Module): Work {
  const artifact = module.kind === 'view' ? module.placed.extension.artifact : undefined;
  const { ordinary } = work.plan;
  // Returns the same work if there is nothing to add, so an extension that is already planned
  // isn't mounted twice.
  if (!artifact || ordinary.some((planned) => planned.artifact.id === artifact.id)) return work;
  const shown = { artifact, revision: artifact.digest, previewOnly: true } as const;
  return { ...work, plan: { ...work.plan, ordinary: [...ordinary, shown] } };
}

/** The progress of a viewer who has seen everything, except where `progress` says otherwise. */
export function previewWay({ nodes, edges, chapters }: StoryTopology, progress: ModuleProgress = {}): StoryWay {
  // `chapterIndex` is taken out because it only chooses the current node: 1 selects the entry node
  // of the chapter with index 1. The other given fields are spread last and replace the defaults.
  const { chapterIndex, ...given } = progress;
  const edgeIds = edges.map(({ id }) => id);
  return {
    source: 'authored-only',
    visitedNodeIds: nodes.map(({ id }) => id),
    exploredEdgeIds: edgeIds,
    liveEdgeIds: edgeIds,
    activeNodeIds: [],
    currentNodeId: nodes.find((node) => node.isEntry && node.chapterIndex === chapterIndex)?.id ?? null,
    unlockedChapters: chapters.map(({ index }) => index),
    ...given,
  };
}
