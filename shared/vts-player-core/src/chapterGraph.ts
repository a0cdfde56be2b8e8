/** Indexes a chapter's nodes and connections, for searches that follow the story as a viewer would. */
import {
  normalizeInteractionExits,
  normalizeInteractionNode,
  type PloqChapter,
  type PloqConnection,
  type PloqInteraction,
  type PloqScene,
  stageVariableScope,
  type UnifiedLogicalExit,
} from '#schema';
import { findOptionConnection, TIMEOUT_HANDLE_ID } from './engine/index.ts';
import { groupBy } from './groupBy.ts';

export interface ChapterGraph {
  scenes: ReadonlyMap<string, PloqScene>;
  interactions: ReadonlyMap<string, PloqInteraction>;
  /** Connections by the id of their source, in stored order. */
  connections: ReadonlyMap<string, readonly PloqConnection[]>;
  waysOut: Map<string, WaysOut>;
  leadingBack: Map<string, boolean>;
}

/** How a viewer can leave an interaction. */
export interface WaysOut {
  exits: WayByExit[];
  /** Taken when the time for the choice runs out; with a limit of 0 s, only if no exit is open. */
  timeout: PloqConnection | undefined;
}

export interface WayByExit {
  exit: UnifiedLogicalExit;
  /** The exit's conditions on the story's variables, and its effects on them. */
  terms: Pick<UnifiedLogicalExit, 'requiredConditions' | 'variableEffects'>;
  /** If undefined, the exit leads back into the scene before the interaction. */
  connection: PloqConnection | undefined;
}

/** A cache by chapter. An edit replaces the chapter that it changes, so the others keep their graphs. */
const graphs = new WeakMap<PloqChapter, ChapterGraph>();

export function getChapterGraph(chapter: PloqChapter): ChapterGraph {
  const known = graphs.get(chapter);
  if (known) return known;
  const graph: ChapterGraph = {
    scenes: byId(chapter.scenes),
    interactions: byId(chapter.interactions),
    connections: groupBy(chapter.connections, ({ source }) => source),
    waysOut: new Map(),
    leadingBack: new Map(),
  };
  graphs.set(chapter, graph);
  return graph;
}

/** Maps nodes by their ids. If two nodes have the same id, the first one counts. */
function byId<T extends { id: string }>(nodes: readonly T[]): Map<string, T> {
  return new Map(nodes.toReversed().map((node) => [node.id, node]));
}

export function connectionsFrom(graph: ChapterGraph, nodeId: string): readonly PloqConnection[] {
  return graph.connections.get(nodeId) ?? [];
}

export function getWaysOut(graph: ChapterGraph, interaction: PloqInteraction): WaysOut {
  const known = graph.waysOut.get(interaction.id);
  if (known) return known;
  const connections = connectionsFrom(graph, interaction.id);
  // Conditions on a stage's own variables are left out: they depend on what the viewer does there, so they may hold.
  const localNames = new Set(interaction.stage?.localVariables?.map(({ name }) => name));
  const isOfStory = ({ variableName }: { variableName: string }) => {
    const { name, scope } = stageVariableScope(variableName);
    return scope === 'global' || (scope === undefined && !localNames.has(name));
  };
  const exits = readExits(interaction);
  const ways: WaysOut = {
    exits: exits.map((exit) => ({
      exit,
      terms: {
        requiredConditions: exit.requiredConditions.filter(isOfStory),
        variableEffects: exit.variableEffects.filter(isOfStory),
      },
      connection: findOptionConnection(connections, exits, exit.id),
    })),
    timeout:
      interaction.timeoutSeconds >= 0
        ? connections.find(({ sourceHandle }) => sourceHandle === TIMEOUT_HANDLE_ID)
        : undefined,
  };
  graph.waysOut.set(interaction.id, ways);
  return ways;
}

/** A cache by interaction. An edit replaces the interaction that it changes, so the others keep their exits. */
const exitLists = new WeakMap<PloqInteraction, readonly UnifiedLogicalExit[]>();

/** The exits of an interaction. Older works may still store them as options. */
export function readExits(interaction: PloqInteraction): readonly UnifiedLogicalExit[] {
  const known = exitLists.get(interaction);
  if (known) return known;
  const isOld = interaction.options?.length > 0;
  const exits = normalizeInteractionExits(isOld ? normalizeInteractionNode(interaction) : interaction);
  exitLists.set(interaction, exits);
  return exits;
}

/** Whether a viewer may return from an interaction to the scene before it, directly or through further interactions. */
export function leadsBack(graph: ChapterGraph, interactionId: string): boolean {
  const result = graph.leadingBack.get(interactionId) ?? findWayBack(graph, interactionId);
  graph.leadingBack.set(interactionId, result);
  return result;
}

function findWayBack(graph: ChapterGraph, interactionId: string): boolean {
  // The set grows while it is read.
  const passed = new Set([interactionId]);
  for (const id of passed) {
    const interaction = graph.interactions.get(id);
    if (!interaction) continue;
    const { exits, timeout } = getWaysOut(graph, interaction);
    // Without an open exit, an interaction is left for the film when its time is up.
    const mayBeClosed = exits.every(({ exit }) => exit.requiredConditions.length > 0);
    const hasOnlyExits = connectionsFrom(graph, id).length <= exits.length;
    if (interaction.timeoutSeconds >= 0 && mayBeClosed && hasOnlyExits) return true;
    for (const { connection } of exits) {
      if (!connection) return true;
      passed.add(connection.target);
    }
    if (timeout) passed.add(timeout.target);
  }
  return false;
}
