/** Copies and pastes story nodes. Pasted nodes get new ids and keep the connections between them. */
import type {
  PloqCanvasPosition,
  PloqChapter,
  PloqCommercialPoint,
  PloqConnection,
  PloqInteraction,
  PloqScene,
  PloqSnapshot,
  StageEntity,
  UniversalStageData,
} from '#schema';
import { findConnectionExit, isEndHandle, optionHandleId, TIMEOUT_HANDLE_ID } from '#core';
import { newCommercialPoint } from '../commercial/rules.ts';
import { makeIdFactory, makeNumbering } from './ids.ts';
import { ensureFallbackEntry } from './sceneRoles.ts';
import { copyLayer, layersOfNodes, type NodeLayer, withLayers } from './nodeLayers.ts';

/**
 * Carries the old ids, which serve as keys for finding the copies during a paste. New ids are
 * given out per paste, so one payload can be pasted more than once.
 */
export interface NodeClipboardPayload {
  /** The unlock rules of the copied exits. */
  commercialPoints: PloqCommercialPoint[];
  layers: NodeLayer[];
  scenes: PloqScene[];
  interactions: PloqInteraction[];
  /** The connections between two copied nodes. */
  connections: PloqConnection[];
  /** The nodes' places on the canvas, by node id. */
  positions: ReadonlyMap<string, PloqCanvasPosition>;
}

export function extractClipboard(
  work: PloqSnapshot,
  chapterIndex: number,
  selectedIds: readonly string[],
  positions: ReadonlyMap<string, PloqCanvasPosition>,
): NodeClipboardPayload | null {
  const chapter = work.chapters[chapterIndex];
  if (!chapter) return null;
  const selected = new Set(selectedIds);
  const scenes = chapter.scenes.filter(({ id }) => selected.has(id));
  const interactions = chapter.interactions.filter(({ id }) => selected.has(id));
  // Built from the nodes that were found, not from `selectedIds`, so an id from elsewhere can't
  // bring connections, rules or layers along.
  const copied = new Set([...scenes, ...interactions].map(({ id }) => id));
  if (copied.size === 0) return null;
  // The filters return the work's own records, so without the clone a change to the payload would
  // reach the work. A connection that leads out of the selection is left behind.
  return structuredClone({
    commercialPoints: (work.main.commercial?.points ?? []).filter(
      ({ target }) =>
        target.kind === 'selectExit' && target.chapterUnitId === chapter.unitId && copied.has(target.interactionId),
    ),
    layers: layersOfNodes(work, copied),
    scenes,
    interactions,
    connections: chapter.connections.filter(({ source, target }) => copied.has(source) && copied.has(target)),
    positions: new Map([...positions].filter(([id]) => copied.has(id)).map(([id, { x, y }]) => [id, { x, y }])),
  });
}

interface ClonedNodes {
  scenes: PloqScene[];
  interactions: PloqInteraction[];
  connections: PloqConnection[];
  commercialPoints: PloqCommercialPoint[];
  layers: NodeLayer[];
  newNodeIds: string[];
}

/** Maps the old id of each exit to its new one. */
type ExitIds = ReadonlyMap<string, string>;

/**
 * Exit ids are mapped per node, so two copied interactions that both have an exit `help` don't
 * overwrite each other's new ids.
 */
interface Copy<T> {
  node: T;
  exitIds: ExitIds;
}

/**
 * Renews nodes first and references second: connections, unlock rules and layers are translated
 * with the maps from old to new ids that the two loops fill. Nothing is added to `chapter` here;
 * the caller does that.
 */
function cloneForPaste(
  payload: NodeClipboardPayload,
  work: PloqSnapshot,
  chapter: PloqChapter,
  offset: PloqCanvasPosition,
  copySuffix = '',
): ClonedNodes {
  const nextId = makeIdFactory(new Set([...chapter.scenes, ...chapter.interactions].map(({ id }) => id)));
  const nextSceneNumber = makeNumbering(chapter.scenes);
  const nextInteractionNumber = makeNumbering(chapter.interactions);
  const renew = <T extends PloqScene | PloqInteraction>(node: T, id: string, number: string): T => {
    // Cloned again, so that nested data such as stages isn't shared between two pastes of one
    // payload.
    const { canvasPosition: _, ...rest } = structuredClone(node);
    const label = node.label + copySuffix;
    // A node made a moment ago isn't drawn yet, so its stored position is used.
    const position = payload.positions.get(node.id) ?? node.canvasPosition;
    return {
      ...(rest as T),
      id,
      unitId: chapter.unitId,
      number,
      label,
      slugline: node.slugline ? node.slugline + copySuffix : label,
      ...(position && { canvasPosition: { x: position.x + offset.x, y: position.y + offset.y } }),
    };
  };

  const scenes = new Map<string, Copy<PloqScene>>();
  for (const scene of payload.scenes) {
    // The prefix matters: `isEndHandle` has to recognise the renamed end handle, also when another
    // handle has the same timestamp.
    const exitIds = new Map(
      scene.handles.map((handle) => [handle.id, nextId(isEndHandle(handle) ? 'handle-end' : 'handle')]),
    );
    const node = renew(scene, nextId('sc'), nextSceneNumber());
    const handles = withNewIds(node.handles, exitIds);
    // An entry scene keeps its role only in a chapter without scenes; otherwise the chapter could
    // get a second entry.
    const isEntry = scene.isEntry && chapter.scenes.length === 0;
    scenes.set(scene.id, { node: { ...node, handles, isEntry }, exitIds });
  }
  const interactions = new Map<string, Copy<PloqInteraction>>();
  for (const interaction of payload.interactions) {
    const options = interaction.options ?? [];
    // An id that is both an option and a stage output ends up with one new id: the later pair
    // replaces the earlier one in the Map, so `help` maps to its `out` id and both lists still
    // match.
    const exitIds = new Map([
      ...options.map(({ id }) => [id, nextId('opt', 4)] as const),
      ...(interaction.stage?.outputs ?? []).map(({ id }) => [id, nextId('out', 4)] as const),
    ]);
    const node = renew(interaction, nextId('nt'), nextInteractionNumber());
    const stages = Object.entries(node.pluginStages ?? {});
    const renewed = {
      ...node,
      options: withNewIds(options, exitIds),
      ...(node.stage && { stage: withNewOutputs(node.stage, exitIds) }),
      pluginStages: Object.fromEntries(stages.map(([id, stage]) => [id, withNewOutputs(stage, exitIds)])),
    };
    interactions.set(interaction.id, { node: renewed, exitIds });
  }

  const copyOf = (id: string) => scenes.get(id) ?? interactions.get(id);
  const connections = payload.connections.flatMap(({ source, target, sourceHandle }) => {
    const [from, to] = [copyOf(source), copyOf(target)];
    if (!from || !to) return [];
    // A scene's connection stores the handle id itself, which the map translates directly. An
    // interaction's stores it in another form, such as `option-no-help`, so its exit has to be
    // looked up first.
    const newHandle = interactions.has(source)
      ? renewExitHandle(sourceHandle, from.exitIds)
      : (from.exitIds.get(sourceHandle) ?? sourceHandle);
    return [{ source: from.node.id, target: to.node.id, sourceHandle: newHandle }];
  });
  return {
    scenes: [...scenes.values()].map(({ node }) => node),
    interactions: [...interactions.values()].map(({ node }) => node),
    connections,
    commercialPoints: payload.commercialPoints.flatMap((point) => renewPoint(point, chapter.unitId, interactions)),
    layers: payload.layers.flatMap((layer) => {
      // Only interactions are searched, so a layer whose node isn't a copied interaction is
      // dropped.
      const copy = interactions.get(layer.binding.nodeId ?? '');
      return copy ? copyLayer(work, layer, { id: nextId('layer'), nodeId: copy.node.id }, copy.exitIds) : [];
    }),
    newNodeIds: [...scenes.values(), ...interactions.values()].map(({ node }) => node.id),
  };
}

function withNewIds<T extends { id: string }>(records: readonly T[], ids: ExitIds): T[] {
  return records.map((record) => ({ ...record, id: ids.get(record.id) ?? record.id }));
}

/** Gives the stage's exits their new ids, also in the stickers that trigger them. */
function withNewOutputs(stage: UniversalStageData, exitIds: ExitIds): UniversalStageData {
  const renew = <T extends { targetOutputId?: string | undefined }>(action: T): T =>
    action.targetOutputId
      ? { ...action, targetOutputId: exitIds.get(action.targetOutputId) ?? action.targetOutputId }
      : action;
  const renewEntity = (entity: StageEntity): StageEntity => {
    const { receivers, triggerBinding } = entity;
    return {
      ...entity,
      ...(receivers && {
        receivers: receivers.map((receiver) => ({
          ...renew(receiver),
          ...(receiver.actions && { actions: receiver.actions.map(renew) }),
        })),
      }),
      ...(triggerBinding?.outputId && {
        triggerBinding: {
          ...triggerBinding,
          outputId: exitIds.get(triggerBinding.outputId) ?? triggerBinding.outputId,
        },
      }),
    };
  };
  return { ...stage, outputs: withNewIds(stage.outputs, exitIds), entities: stage.entities.map(renewEntity) };
}

function renewExitHandle(sourceHandle: string, exitIds: ExitIds): string {
  if (sourceHandle === TIMEOUT_HANDLE_ID) return sourceHandle;
  // Old and new ids are paired so that the record found by the old handle also gives the new one:
  // `option-no-help` finds `no-help`, whose `newId` goes into `optionHandleId`.
  const exits = [...exitIds].map(([id, newId]) => ({ id, newId }));
  const exit = findConnectionExit(exits, sourceHandle);
  return exit ? optionHandleId(exit.newId) : sourceHandle;
}

/** Copies an unlock rule under a new identity, so that the copy is sold separately. */
function renewPoint(
  point: PloqCommercialPoint,
  chapterUnitId: string,
  interactions: ReadonlyMap<string, Copy<PloqInteraction>>,
): PloqCommercialPoint[] {
  const { target } = point;
  const copy = target.kind === 'selectExit' && interactions.get(target.interactionId);
  const exitId = copy && copy.exitIds.get(target.exitId);
  // A rule is dropped when its interaction wasn't copied or its exit isn't among the copied ones.
  if (!exitId) return [];
  const identity = newCommercialPoint(
    { kind: 'selectExit', chapterUnitId, interactionId: copy.node.id, exitId },
    point.label,
  );
  const { pointId, entitlementKey, target: newTarget } = identity;
  // The policy and other terms come from the original; only the two identifiers and the target are
  // taken from the new point.
  return [{ ...structuredClone(point), pointId, entitlementKey, target: newTarget }];
}

/** Finds an offset from the originals at which no copy lies exactly on a node with a stored position. */
export function findPasteOffset(
  chapter: PloqChapter,
  { scenes, interactions, positions }: NodeClipboardPayload,
  step: PloqCanvasPosition,
): PloqCanvasPosition {
  // Rounded, so that 10.2 and 9.8 both count as 10 and a fraction of a pixel doesn't make a
  // covered place look free.
  const placeOf = ({ x, y }: PloqCanvasPosition) => `${Math.round(x)} ${Math.round(y)}`;
  const nodes = [...chapter.scenes, ...chapter.interactions];
  const taken = new Set(nodes.flatMap(({ canvasPosition }) => (canvasPosition ? placeOf(canvasPosition) : [])));
  // Prefers the canvas place to the stored one, as `renew` does, so the places tested are those
  // where the copies will land.
  const originals = [...scenes, ...interactions].flatMap(
    ({ id, canvasPosition }) => positions.get(id) ?? canvasPosition ?? [],
  );
  let offset = step;
  // One copy that would land on a taken place moves the whole group, which keeps its layout. With
  // an original at 0,0, a step of 48,48 and a node at 48,48, the offset becomes 96,96. The step
  // must not be zero, or a taken place would never be left.
  while (originals.some(({ x, y }) => taken.has(placeOf({ x: x + offset.x, y: y + offset.y })))) {
    offset = { x: offset.x + step.x, y: offset.y + step.y };
  }
  return offset;
}

export function pasteClonedPayloadIntoSnapshot(
  snapshot: PloqSnapshot,
  chapterIndex: number,
  payload: NodeClipboardPayload,
  offset: PloqCanvasPosition,
  copySuffix?: string,
): { nextSnapshot: PloqSnapshot; newNodeIds: string[] } | null {
  const chapter = snapshot.chapters[chapterIndex];
  if (!chapter) return null;
  const clones = cloneForPaste(payload, snapshot, chapter, offset, copySuffix);
  const { newNodeIds, commercialPoints } = clones;
  if (newNodeIds.length === 0) return null;
  const { main } = snapshot;
  // Used below only when rules were copied, so that a paste without them doesn't give a work its
  // first `commercial` record.
  const commercial = { ...main.commercial, points: [...(main.commercial?.points ?? []), ...commercialPoints] };
  // Copies go after the existing records. `ensureFallbackEntry` gets the joined list, so an empty
  // chapter has an entry even if no pasted scene was one.
  const next: PloqChapter = {
    ...chapter,
    scenes: ensureFallbackEntry([...chapter.scenes, ...clones.scenes]),
    interactions: [...chapter.interactions, ...clones.interactions],
    connections: [...chapter.connections, ...clones.connections],
  };
  // Layers are added last, to a snapshot that already holds their nodes. `with` puts the new
  // chapter into a new array, and the other chapters stay the same objects.
  return {
    nextSnapshot: withLayers(
      {
        ...snapshot,
        main: commercialPoints.length > 0 ? { ...main, commercial } : main,
        chapters: snapshot.chapters.with(chapterIndex, next),
      },
      clones.layers,
    ),
    newNodeIds,
  };
}
