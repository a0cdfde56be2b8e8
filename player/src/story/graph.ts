import {
  normalizeInteractionExits,
  normalizeInteractionNode,
  pickEntryScene,
  type PloqChapter,
  type PloqConnection,
  type PloqInteraction,
  type PloqScene,
  type PloqSnapshot,
  type UnifiedLogicalExit,
} from '#schema';
import {
  connectivityEdgeSource,
  findOptionConnection,
  groupBy,
  handleTime,
  moveConnectivityEdge,
  sceneLength,
} from '#core';

export interface SceneNode {
  kind: 'scene';
  id: string;
  chapterIndex: number;
  scene: PloqScene;
}
export interface InteractionNode {
  kind: 'interaction';
  id: string;
  chapterIndex: number;
  interaction: PloqInteraction;
  exits: UnifiedLogicalExit[];
}
export type StoryNode = SceneNode | InteractionNode;

/** Where an interaction was entered from, and where its scene plays on after it. */
export interface Origin {
  sceneId: string;
  handleId: string;
  /** Seconds into the scene. */
  time: number;
  /** The last interaction with a film of its own since the scene was left, and how far that film had played. */
  film?: { interactionId: string; time: number };
}

/** Nodes by their ids, and connections by the ids of the nodes that they start from. */
interface StoryPart {
  nodes: ReadonlyMap<string, StoryNode>;
  connections: ReadonlyMap<string, readonly PloqConnection[]>;
}

/** Finds the work's nodes by id, and the connections from them. If two nodes have the same id, the first counts. */
export class StoryGraph {
  readonly #snapshot: PloqSnapshot;
  /** One part for each chapter, and a last one with the connections between chapters. */
  readonly #parts: readonly StoryPart[];

  constructor(snapshot: PloqSnapshot) {
    this.#snapshot = snapshot;
    const between = { nodes: new Map(), connections: bySource(snapshot.main.globalConnections) };
    this.#parts = [...snapshot.chapters.map(readChapter), between];
  }

  find(id: string): StoryNode | undefined {
    for (const { nodes } of this.#parts) {
      const node = nodes.get(id);
      if (node) return node;
    }
    return undefined;
  }

  connectionsFrom(id: string): readonly PloqConnection[] {
    return this.#parts.flatMap(({ connections }) => connections.get(id) ?? []);
  }

  entryOf(chapterIndex: number): SceneNode | undefined {
    const node = this.find(pickEntryScene(this.#snapshot.chapters[chapterIndex])?.id ?? '');
    return node?.kind === 'scene' ? node : undefined;
  }

  unitIdOf(chapterIndex: number): string {
    return this.#snapshot.chapters[chapterIndex]?.unitId ?? '';
  }

  /**
   * The present id of a connection. The id contains the chapter's position, so a saved one is outdated once the author
   * has moved the chapter.
   */
  edgeIdNow(edgeId: string): string {
    const node = this.find(connectivityEdgeSource(edgeId));
    return node ? moveConnectivityEdge(edgeId, node.chapterIndex) : edgeId;
  }

  /** The work begins in its first chapter that has a scene. */
  start(): SceneNode | undefined {
    for (const index of this.#snapshot.chapters.keys()) {
      const entry = this.entryOf(index);
      if (entry) return entry;
    }
    return undefined;
  }

  /** Brings a saved origin up to date: in a newer export, its exit may lie elsewhere, or have been drawn anew. */
  originNow(interactionId: string, origin?: Origin): Origin | undefined {
    const node = origin && this.find(origin.sceneId);
    if (node?.kind !== 'scene') return this.originOf(interactionId);
    const find = (handleId?: string, { scene } = node) => scene.handles.find(({ id }) => id === handleId);
    // If the author has cut the scene, the exit may be in the half that follows.
    const half = this.nextNodes(node.id).find((next) => next.kind === 'scene' && find(origin!.handleId, next));
    if (half && !find(origin!.handleId)) return this.originNow(interactionId, { ...origin!, sceneId: half.id });
    const handle = find(origin!.handleId) ?? find(origin!.handleId && this.originOf(interactionId, node.id)?.handleId);
    return handle ? { ...origin!, handleId: handle.id, time: handleTime(node.scene, handle, origin!.time) } : origin;
  }

  /**
   * Finds an origin for an interaction that was entered without one, so that it has a background: the first scene that
   * leads to it, else the origin of an interaction before it. With `sceneId`, only that scene counts.
   */
  originOf(interactionId: string, sceneId?: string, seen = new Set<string>()): Origin | undefined {
    seen.add(interactionId);
    const before: InteractionNode[] = [];
    for (const [source, connections] of this.#parts.flatMap((part) => [...part.connections])) {
      const connection = connections.find(({ target }) => target === interactionId);
      const node = connection && this.find(source);
      if (node?.kind === 'interaction' && !seen.has(source)) before.push(node);
      if (!connection || node?.kind !== 'scene' || source !== (sceneId ?? source)) continue;
      const { handles } = node.scene;
      // If the length is unknown, a huge time leads to the last frame, too.
      const end = sceneLength(node.scene) ?? Number.MAX_SAFE_INTEGER;
      const handle = handles.find(({ id }) => id === connection.sourceHandle) ?? handles[0];
      return { sceneId: source, handleId: handle?.id ?? '', time: handle ? handleTime(node.scene, handle, end) : end };
    }
    for (const { id, interaction } of before) {
      const origin = this.originOf(id, sceneId, seen);
      if (origin) return interaction.videoAssetId ? { ...origin, film: { interactionId: id, time: 0 } } : origin;
    }
    return undefined;
  }

  exitConnection({ id, exits }: InteractionNode, exitId: string): PloqConnection | undefined {
    return findOptionConnection(this.connectionsFrom(id), exits, exitId);
  }

  /** All nodes that the given one leads to directly. */
  nextNodes(id: string): StoryNode[] {
    const targets = new Set(this.connectionsFrom(id).map(({ target }) => target));
    return [...targets].map((target) => this.find(target)).filter((node) => node !== undefined);
  }
}

const bySource = (connections: readonly PloqConnection[]) => groupBy(connections, ({ source }) => source);

/** A cache by chapter: an edit keeps unchanged chapters the same object, so they needn't be read again. */
const readChapters = new WeakMap<PloqChapter, { chapterIndex: number; part: StoryPart }>();

function readChapter(chapter: PloqChapter, chapterIndex: number): StoryPart {
  const known = readChapters.get(chapter);
  if (known?.chapterIndex === chapterIndex) return known.part;
  const nodes = new Map<string, StoryNode>();
  const add = (node: StoryNode) => nodes.has(node.id) || nodes.set(node.id, node);
  for (const scene of chapter.scenes) add({ kind: 'scene', id: scene.id, chapterIndex, scene });
  for (const stored of chapter.interactions) add(readInteraction(stored, chapterIndex));
  const part = { nodes, connections: bySource(chapter.connections) };
  readChapters.set(chapter, { chapterIndex, part });
  return part;
}

export function readInteraction(stored: PloqInteraction, chapterIndex: number): InteractionNode {
  // Older works may keep the exits in `options`, apart from the stage.
  const interaction = stored.options.length > 0 ? (normalizeInteractionNode(stored) as PloqInteraction) : stored;
  return {
    kind: 'interaction',
    id: interaction.id,
    chapterIndex,
    interaction,
    exits: normalizeInteractionExits(interaction),
  };
}
