/**
 * Finds what a viewer can reach, by playing the work from its first scene with the story's variables. The canvas marks
 * connections that no viewer can take, or that lead to a dead end.
 */
import {
  pickEntryScene,
  type PloqChapter,
  type PloqConnection,
  type PloqInteraction,
  type PloqScene,
  type PloqSnapshot,
  resolveSceneVideoUrl,
} from '#schema';
import {
  type ChapterGraph,
  connectionsFrom,
  createConnectivityEdgeId,
  getChapterGraph,
  getWaysOut,
  listSceneExits,
  sceneLength,
  TIMEOUT_HANDLE_ID,
} from '#core';
import { atOnce, type Steps } from '#studio/platform/inPieces.ts';
import { STUDIO_TOKEN } from '#studio/components/studioToken.ts';
import { ChangingVariables, readTerms, type VariableChanges } from './variableChanges.ts';

const HANDLE_EDGE_COLOR = STUDIO_TOKEN.muted;
const OPTION_EDGE_COLOR = STUDIO_TOKEN.accent;
const TIMEOUT_EDGE_COLOR = STUDIO_TOKEN.warn;
/** Marks connections that no viewer can take, or that lead to a dead end. */
export const CONNECTIVITY_UNREACHABLE_COLOR = STUDIO_TOKEN.err;

const DEFAULT_MAX_STATES = 10_000;

export interface ConnectivityResult {
  /** Colours by edge id, for every connection of every chapter. */
  edgeColors: Map<string, string>;
  /** Interactions that a viewer can reach, but never leave. */
  blockedInteractionKeys: string[];
  unreachableNodeKeys: string[];
  /** Whether the search ended early. Unvisited nodes then count as unreachable, but no connection is marked. */
  incomplete: boolean;
}

/** A moment of play: the start of a scene, or the point at which an interaction interrupts it. */
interface PlayState {
  chapterIndex: number;
  sceneId: string;
  nextHandleIndex: number;
  variables: VariableChanges;
  /** The interaction that comes now. Without one, the scene plays on. */
  interactionId?: string | undefined;
}

interface Search {
  snapshot: PloqSnapshot;
  variables: ChangingVariables;
  maxStates: number;
  isIncomplete: boolean;
  states: PlayState[];
  seenStates: Set<string>;
  reachedNodes: Set<string>;
  followed: Set<PloqConnection>;
  invalidScenes: Set<string>;
  blockedInteractions: Set<string>;
  exitableInteractions: Set<string>;
}

interface AnalysisOptions {
  maxStates?: number;
}

export const analyzeConnectivity = (snapshot: PloqSnapshot, options?: AnalysisOptions): ConnectivityResult =>
  atOnce(analyzingConnectivity(snapshot, options));

export function* analyzingConnectivity(
  snapshot: PloqSnapshot,
  { maxStates = DEFAULT_MAX_STATES }: AnalysisOptions = {},
): Steps<ConnectivityResult> {
  // Reads each chapter in a step of its own, since a large work takes long.
  for (const chapter of snapshot.chapters) yield void readTerms(chapter);
  const search: Search = {
    snapshot,
    variables: new ChangingVariables(snapshot),
    maxStates,
    isIncomplete: false,
    states: [],
    seenStates: new Set(),
    reachedNodes: new Set(),
    followed: new Set(),
    invalidScenes: new Set(),
    blockedInteractions: new Set(),
    exitableInteractions: new Set(),
  };
  enterChapter(search, 0, new Map());
  // Each state appends further ones to this list while it is read.
  for (const state of search.states) {
    if (search.isIncomplete) break;
    play(search, state);
    yield;
  }
  return yield* summarize(search);
}

function enterChapter(search: Search, chapterIndex: number, variables: VariableChanges): void {
  const entry = pickEntryScene(search.snapshot.chapters[chapterIndex]);
  if (entry) enqueue(search, { chapterIndex, sceneId: entry.id, nextHandleIndex: 0, variables });
}

function enqueue(search: Search, state: PlayState): void {
  if (search.states.length < search.maxStates) search.states.push(state);
  else search.isIncomplete = true;
}

function play(search: Search, state: PlayState): void {
  const { chapterIndex, sceneId, interactionId, nextHandleIndex, variables } = state;
  const chapter = search.snapshot.chapters[chapterIndex];
  if (!chapter) return;
  const graph = getChapterGraph(chapter);
  const scene = graph.scenes.get(sceneId);
  if (!scene) return;
  const nodeKey = createConnectivityNodeKey(chapterIndex, interactionId ?? sceneId);
  if (!interactionId && !search.reachedNodes.has(nodeKey) && !canPlay(search.snapshot, scene)) {
    search.invalidScenes.add(nodeKey);
    return;
  }
  const stateKey = [nodeKey, sceneId, nextHandleIndex, fingerprint(variables)].join('\0');
  if (search.seenStates.has(stateKey)) return;
  search.seenStates.add(stateKey);
  search.reachedNodes.add(nodeKey);
  const interaction = interactionId && graph.interactions.get(interactionId);
  if (interaction) playInteraction(search, graph, state, interaction);
  else playScene(search, graph, state, scene);
}

function playScene(search: Search, graph: ChapterGraph, state: PlayState, scene: PloqScene): void {
  const { chapterIndex, nextHandleIndex, variables } = state;
  const connections = connectionsFrom(graph, scene.id);
  // The length of the video may be unknown here. Then all the scene's handles count as reached.
  const exits = listSceneExits(scene, connections, sceneLength(scene) ?? Number.MAX_VALUE);
  const next = exits.findIndex(({ connection }, index) => connection && index >= nextHandleIndex);
  if (next >= 0) return follow(search, graph, { ...state, nextHandleIndex: next + 1 }, exits[next]!.connection);
  const defaults =
    nextHandleIndex === 0
      ? connections.filter(({ sourceHandle }) => !scene.handles.some(({ id }) => id === sourceHandle))
      : [];
  for (const connection of defaults) follow(search, graph, { ...state, nextHandleIndex: 1 }, connection);
  if (defaults.length === 0 && scene.endingType === 'victory') enterChapter(search, chapterIndex + 1, variables);
}

function playInteraction(search: Search, graph: ChapterGraph, state: PlayState, interaction: PloqInteraction): void {
  const { variables } = state;
  const { exits, timeout } = getWaysOut(graph, interaction);
  const open = exits.filter(({ terms }) => search.variables.allows(terms, variables));
  for (const { terms, connection } of open)
    follow(search, graph, { ...state, variables: search.variables.after(terms, variables) }, connection);
  // A time limit leads on without an open exit, too. The terms leave out what the viewer has to do on the stage.
  const isTimed = interaction.timeoutSeconds >= 0;
  const mayBeClosed = open.every(({ exit, terms }) => exit.requiredConditions.length > terms.requiredConditions.length);
  if ((timeout && interaction.timeoutSeconds > 0) || (isTimed && mayBeClosed)) follow(search, graph, state, timeout);
  const nodeKey = createConnectivityNodeKey(state.chapterIndex, interaction.id);
  (isTimed || open.length > 0 ? search.exitableInteractions : search.blockedInteractions).add(nodeKey);
}

/** Goes on through a connection, or without one in the scene that the interaction has interrupted. */
function follow(search: Search, graph: ChapterGraph, state: PlayState, connection: PloqConnection | undefined): void {
  if (!connection) return enqueue(search, { ...state, interactionId: undefined });
  const { target } = connection;
  search.followed.add(connection);
  if (graph.scenes.has(target))
    enqueue(search, { ...state, interactionId: undefined, sceneId: target, nextHandleIndex: 0 });
  else if (graph.interactions.has(target)) enqueue(search, { ...state, interactionId: target });
}

function* summarize(search: Search): Steps<ConnectivityResult> {
  const { snapshot, isIncomplete, followed, invalidScenes, exitableInteractions } = search;
  const stuck = [...search.blockedInteractions].filter((key) => !exitableInteractions.has(key));
  const deadEnds = new Set([...stuck, ...invalidScenes]);

  const edgeColors = new Map<string, string>();
  const unreachableNodeKeys: string[] = [];
  for (const [chapterIndex, chapter] of snapshot.chapters.entries()) {
    const { nodeKeys, edges } = getChapterKeys(chapter, chapterIndex);
    for (const key of nodeKeys) if (!search.reachedNodes.has(key)) unreachableNodeKeys.push(key);
    for (const { id, color, connection, targetKey } of edges) {
      const isShown = isIncomplete || (followed.has(connection) && !deadEnds.has(targetKey));
      if (isShown) edgeColors.set(id, color);
      // Two connections may share an id. If a viewer can take one of them, its colour stays.
      else if (!edgeColors.has(id)) edgeColors.set(id, CONNECTIVITY_UNREACHABLE_COLOR);
    }
    yield;
  }
  return {
    edgeColors,
    blockedInteractionKeys: stuck,
    unreachableNodeKeys,
    incomplete: isIncomplete,
  };
}

interface ChapterKeys {
  chapterIndex: number;
  nodeKeys: string[];
  edges: { id: string; color: string; connection: PloqConnection; targetKey: string }[];
}

/** A cache by chapter. An edit replaces the chapter that it changes, so the others keep their keys. */
const chapterKeys = new WeakMap<PloqChapter, ChapterKeys>();

function getChapterKeys(chapter: PloqChapter, chapterIndex: number): ChapterKeys {
  const known = chapterKeys.get(chapter);
  if (known?.chapterIndex === chapterIndex) return known;
  const keyOf = (nodeId: string) => createConnectivityNodeKey(chapterIndex, nodeId);
  const keys: ChapterKeys = {
    chapterIndex,
    nodeKeys: [...chapter.scenes, ...chapter.interactions].map(({ id }) => keyOf(id)),
    edges: chapter.connections.map((connection) => {
      const { source, target, sourceHandle } = connection;
      const id = createConnectivityEdgeId(chapterIndex, source, target, sourceHandle ?? '');
      return { id, color: defaultEdgeColor(chapter, connection), connection, targetKey: keyOf(target) };
    }),
  };
  chapterKeys.set(chapter, keys);
  return keys;
}

function defaultEdgeColor(chapter: PloqChapter, { source, sourceHandle }: PloqConnection): string {
  if (sourceHandle === TIMEOUT_HANDLE_ID) return TIMEOUT_EDGE_COLOR;
  return getChapterGraph(chapter).interactions.has(source) ? OPTION_EDGE_COLOR : HANDLE_EDGE_COLOR;
}

function createConnectivityNodeKey(chapterIndex: number, nodeId: string): string {
  return `${chapterIndex}\0${nodeId}`;
}

/** Whether a scene can be played. It needs no video, but the story stops at a scene whose video is missing. */
function canPlay(snapshot: PloqSnapshot, { videoAssetId }: PloqScene): boolean {
  return !videoAssetId || resolveSceneVideoUrl(snapshot.resources, videoAssetId).trim() !== '';
}

const fingerprints = new WeakMap<VariableChanges, string>();

/** A text that is equal for equal variables. */
function fingerprint(variables: VariableChanges): string {
  const known = fingerprints.get(variables);
  if (known !== undefined) return known;
  const names = [...variables.keys()].sort();
  const text = names.map((name) => `${name}:${JSON.stringify(variables.get(name))}`).join('|');
  fingerprints.set(variables, text);
  return text;
}
