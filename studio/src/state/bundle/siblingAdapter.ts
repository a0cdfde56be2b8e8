/**
 * Fills in the fields that bundles of the sibling canvas product lack. The studio's own bundles have the same `kind`,
 * so they pass through here too and must keep their meaning.
 */
import { isPlainObject, MINIMAL_VARIABLES_PATH } from '#schema';
import { DEFAULT_SCENE_DURATION_SECONDS, normalizeBibleCategory } from './siblingFormat.ts';

type RawRecord = Record<string, unknown>;

const MAIN = 'main.json';
const toJson = (value: unknown): string => JSON.stringify(value, null, 2);
const recordsOf = (value: unknown): RawRecord[] => (Array.isArray(value) ? value.filter(isPlainObject) : []);
const isText = (value: unknown): value is string => typeof value === 'string';

export function adaptKestrinPloqEntries(texts: ReadonlyMap<string, string>): Map<string, string> {
  const adapted = new Map(texts);
  const mainText = texts.get(MAIN);
  if (mainText === undefined) return adapted;

  const main = JSON.parse(mainText) as RawRecord;
  adaptMain(main, adapted);
  adapted.set(MAIN, toJson(main));

  // Only the studio's works name runtime extensions. Their scenes may lack exits on purpose, so none are added.
  const isStudioWork = isPlainObject(main.runtimeExtensions);
  for (const { path } of recordsOf(main.chapters)) {
    const text = isText(path) ? adapted.get(path) : undefined;
    if (text === undefined) continue;
    const chapter = JSON.parse(text) as RawRecord;
    if (adaptChapter(chapter, isStudioWork)) adapted.set(path as string, toJson(chapter));
  }
  return adapted;
}

function adaptMain(main: RawRecord, texts: Map<string, string>): void {
  const meta = isPlainObject(main.meta) ? main.meta : {};
  if (!isText(meta.authoringMode)) {
    meta.authoringMode = meta.contentType === 'interactive' ? 'interactive' : 'linear';
  }
  if (!isPlainObject(main.variables) || !isText(main.variables.path)) {
    if (!texts.has(MINIMAL_VARIABLES_PATH)) texts.set(MINIMAL_VARIABLES_PATH, toJson({ importantInfo: [], props: [] }));
    main.variables = { path: MINIMAL_VARIABLES_PATH, checksum: 'ploq-adapter-filled' };
  }
  for (const entry of recordsOf(meta.bible)) entry.category = normalizeBibleCategory(entry.category);
  for (const connection of recordsOf(main.globalConnections)) giveHandleText(connection);
}

/** Adapts a chapter in place. Returns whether it may have changed. */
function adaptChapter(chapter: RawRecord, keepsEmptyHandles: boolean): boolean {
  const scenes = recordsOf(chapter.scenes);
  const interactions = recordsOf(chapter.interactions);
  for (const scene of scenes) {
    const hasNoExits = keepsEmptyHandles && Array.isArray(scene.handles) && scene.handles.length === 0;
    fillRequiredSceneLikeFields(scene);
    if (hasNoExits) scene.handles = [];
  }
  for (const interaction of interactions) {
    fillRequiredSceneLikeFields(interaction);
    if (!isText(interaction.choicePrompt)) interaction.choicePrompt = '';
  }

  const scenesById = new Map(scenes.map((scene) => [scene.id, scene]));
  const interactionsById = new Map(interactions.map((interaction) => [interaction.id, interaction]));
  let hasRepaired = false;
  for (const connection of recordsOf(chapter.connections)) {
    const before = connection.sourceHandle;
    giveHandleText(connection);
    const handle = connection.sourceHandle as string;
    const scene = scenesById.get(connection.source);
    const interaction = interactionsById.get(connection.source);
    if (scene) connection.sourceHandle = sceneHandle(scene, handle);
    if (interaction) connection.sourceHandle = interactionHandle(interaction, connection.sourceHandle as string);
    hasRepaired ||= connection.sourceHandle !== before;
  }
  return scenes.length > 0 || interactions.length > 0 || hasRepaired;
}

function giveHandleText(connection: RawRecord): void {
  if (!isText(connection.sourceHandle)) connection.sourceHandle = '';
}

/** Gives the connection's exit, or the scene's earliest exit if the connection names a missing one. */
function sceneHandle(scene: RawRecord, handle: string): unknown {
  const handles = recordsOf(scene.handles);
  if (handles.length === 0 || handles.some(({ id }) => id === handle)) return handle;
  const timeOf = ({ timestamp }: RawRecord) => (typeof timestamp === 'number' ? timestamp : 0);
  return handles.toSorted((a, b) => timeOf(a) - timeOf(b))[0]!.id;
}

/** Gives a branch's handle the studio's prefix, since the sibling product uses another. */
function interactionHandle({ stage, options }: RawRecord, handle: string): string {
  if (!handle || handle === 'timeout' || handle.startsWith('option-')) return handle;
  const branches = [...recordsOf(isPlainObject(stage) ? stage.outputs : []), ...recordsOf(options)];
  const branch = branches.map(({ id }) => id).find((id) => isText(id) && id !== '' && handle.endsWith(id));
  return branch === undefined ? handle : `option-${branch as string}`;
}

/** Completes a scene or an interaction in place. */
function fillRequiredSceneLikeFields(node: RawRecord): void {
  for (const name of ['number', 'slugline', 'unitId']) if (!isText(node[name])) node[name] = '';
  if (typeof node.isEntry !== 'boolean') node.isEntry = false;
  if (node.endingType !== 'victory' && node.endingType !== 'failure') {
    node.endingType = node.isEnding === true ? 'victory' : 'failure';
  }
  delete node.isEnding;
  const hasHandles = Array.isArray(node.handles) && node.handles.length > 0;
  // Some bundles store the length as `durationSeconds`.
  if (typeof node.totalDuration !== 'number') node.totalDuration = node.durationSeconds;
  // Length 0 means "as long as the video", so an exit at 0 is at the end. A default length would put it at the start.
  const isOpen = node.totalDuration === 0 && hasHandles;
  if (!isOpen && !(typeof node.totalDuration === 'number' && node.totalDuration > 0)) {
    node.totalDuration = node.videoAssetId ? 0 : DEFAULT_SCENE_DURATION_SECONDS;
  }
  if (!hasHandles) {
    const id = `${isText(node.id) ? node.id : 'scene'}#h_default`;
    node.handles = [{ id, timestamp: node.totalDuration, label: '默认', loopDuration: 0, loopVolume: 0 }];
  }
  const { position } = node;
  if (!node.canvasPosition && isPlainObject(position)) {
    const { x, y } = position;
    if (typeof x === 'number' && typeof y === 'number') node.canvasPosition = { x, y };
  }
}
