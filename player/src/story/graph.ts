import {
  normalizeInteractionExits,
  normalizeInteractionNode,
  pickEntryScene,
  type PloqConnection,
  type PloqInteraction,
  type PloqScene,
  type PloqSnapshot,
  type UnifiedLogicalExit,
} from '#schema';
import { findOptionConnection } from '#core';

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
}

/** The works' nodes and connections, found by id. Of two nodes with one id the first counts. */
export class StoryGraph {
  readonly #snapshot: PloqSnapshot;
  readonly #nodes = new Map<string, StoryNode>();
  readonly #connections = new Map<string, PloqConnection[]>();

  constructor(snapshot: PloqSnapshot) {
    this.#snapshot = snapshot;
    snapshot.chapters.forEach(({ scenes, interactions, connections }, chapterIndex) => {
      for (const scene of scenes) this.#add({ kind: 'scene', id: scene.id, chapterIndex, scene });
      for (const stored of interactions) this.#add(readInteraction(stored, chapterIndex));
      for (const connection of connections) this.#connect(connection);
    });
    // Connections between chapters come after those within one.
    for (const connection of snapshot.main.globalConnections) this.#connect(connection);
  }

  #add(node: StoryNode): void {
    if (!this.#nodes.has(node.id)) this.#nodes.set(node.id, node);
  }

  #connect(connection: PloqConnection): void {
    const known = this.#connections.get(connection.source);
    if (known) known.push(connection);
    else this.#connections.set(connection.source, [connection]);
  }

  find(id: string): StoryNode | undefined {
    return this.#nodes.get(id);
  }

  connectionsFrom(id: string): readonly PloqConnection[] {
    return this.#connections.get(id) ?? [];
  }

  entryOf(chapterIndex: number): SceneNode | undefined {
    const node = this.find(pickEntryScene(this.#snapshot.chapters[chapterIndex])?.id ?? '');
    return node?.kind === 'scene' ? node : undefined;
  }

  /** The work begins in its first chapter that has a scene. */
  start(): SceneNode | undefined {
    for (const index of this.#snapshot.chapters.keys()) {
      const entry = this.entryOf(index);
      if (entry) return entry;
    }
    return undefined;
  }

  /** An interaction that is jumped to plays over the first scene that leads to it. */
  originOf(interactionId: string): Origin | undefined {
    for (const [source, connections] of this.#connections) {
      const node = this.find(source);
      const connection = connections.find(({ target }) => target === interactionId);
      if (!connection || node?.kind !== 'scene') continue;
      const { handles, totalDuration } = node.scene;
      const handle = handles.find(({ id }) => id === connection.sourceHandle) ?? handles[0];
      return { sceneId: source, handleId: handle?.id ?? '', time: handle?.timestamp || totalDuration };
    }
    return undefined;
  }

  exitConnection({ id, exits }: InteractionNode, exitId: string): PloqConnection | undefined {
    return findOptionConnection(this.connectionsFrom(id), exits, exitId);
  }

  /** Every node that one step leads to, for loading ahead. */
  nextNodes(id: string): StoryNode[] {
    const targets = new Set(this.connectionsFrom(id).map(({ target }) => target));
    return [...targets].map((target) => this.find(target)).filter((node) => node !== undefined);
  }
}

export function readInteraction(stored: PloqInteraction, chapterIndex: number): InteractionNode {
  // Works of older versions may still keep the ways out apart from the stage.
  const interaction = stored.options.length > 0 ? (normalizeInteractionNode(stored) as PloqInteraction) : stored;
  return {
    kind: 'interaction',
    id: interaction.id,
    chapterIndex,
    interaction,
    exits: normalizeInteractionExits(interaction),
  };
}
