import { resolveAssetUrl } from '../asset-urls.ts';
import type {
  VtsAssets,
  VtsEndings,
  VtsInteractionNode,
  VtsItems,
  VtsManifest,
  VtsNode,
  VtsSceneNode,
  VtsStory,
  VtsVariable,
  VtsVariables,
} from '../player-package.ts';
import type { PloqChapter, PloqConnection } from '../ploq/chapter.ts';
import type { PloqInteraction } from '../ploq/interaction.ts';
import type { PloqSnapshot } from '../ploq/main.ts';
import type { PloqScene } from '../ploq/scene.ts';
import type { PloqTheme } from '../ploq/theme.ts';
import type { PloqProp, PloqVariable } from '../ploq/variables.ts';
import { detectPloqCapabilities, detectPloqPermissions } from './capabilities.ts';
import { buildInteractionNode, toWireSceneFx } from './interactionNode.ts';

export interface VtsIssue {
  level: 'error';
  code: string;
  message: string;
}

export interface VtsPackage {
  manifest: VtsManifest;
  story: VtsStory;
  variables: VtsVariables;
  items: VtsItems;
  endings: VtsEndings;
  assets: VtsAssets;
  issues: VtsIssue[];
}

const LENGTH_HINT_MINUTES: Readonly<Record<string, number>> = { 短片: 5, 中篇: 20, 长篇: 60 };

/** Converts a work into a player package. It runs during editing, so it builds only the changed nodes anew. */
export function ploqToVts(snapshot: PloqSnapshot): VtsPackage {
  const { main, chapters, variables } = snapshot;
  const scenes = chapters.flatMap((chapter) => chapter.scenes);
  const start = scenes.find(({ isEntry }) => isEntry);
  const issues: VtsIssue[] = start
    ? []
    : [{ level: 'error', code: 'NO_ENTRY_SCENE', message: '未找到任何 isEntry:true 场景，无法推导 startNodeId' }];

  const ofAll = chapters.every((chapter) => getConnections(chapter).areOwn) ? undefined : connectionsBySource(chapters);
  const nodes = chapters.map((chapter) =>
    getChapterNodes(chapter, ofAll ?? getConnections(chapter).bySource, main.themes),
  );

  let merged: VtsStory['nodes'] | undefined;
  return {
    manifest: buildManifest(snapshot, start?.id ?? ''),
    story: {
      // The nodes are merged on first use: this is slow for a long work, and few callers need the result.
      get nodes() {
        merged ??= Object.fromEntries<VtsNode>([
          ...nodes.flatMap((chapter) => chapter.scenes),
          ...nodes.flatMap((chapter) => chapter.interactions),
        ]);
        return merged;
      },
    },
    variables: Object.fromEntries(variables.importantInfo.map((variable) => [variable.name, buildVariable(variable)])),
    items: {
      items: variables.props.map(({ id, name, description }) => ({ id, type: 'item', name, description, icon: '' })),
    },
    endings: {
      endings: scenes
        .filter(({ endingType }) => endingType === 'victory')
        .map(({ id, label, summary }) => ({
          id,
          type: 'normal_ending',
          title: label,
          description: summary ?? '',
          cover: '',
        })),
    },
    assets: { baseCdnUrl: '', videos: {}, images: {}, audios: {} },
    issues,
  };
}

type ConnectionsBySource = ReadonlyMap<string, readonly PloqConnection[]>;

interface ChapterConnections {
  bySource: ConnectionsBySource;
  /** False if a connection starts at a node of another chapter. */
  areOwn: boolean;
}

/** A cache by chapter: an edit leaves other chapters unchanged, and grouping a long work's connections is slow. */
const chapterConnections = new WeakMap<PloqChapter, ChapterConnections>();

function getConnections(chapter: PloqChapter): ChapterConnections {
  const known = chapterConnections.get(chapter);
  if (known) return known;
  const bySource = connectionsBySource([chapter]);
  const ids = new Set([...chapter.scenes, ...chapter.interactions].map(({ id }) => id));
  const connections = { bySource, areOwn: [...bySource.keys()].every((source) => ids.has(source)) };
  chapterConnections.set(chapter, connections);
  return connections;
}

function connectionsBySource(chapters: readonly PloqChapter[]): ConnectionsBySource {
  const bySource = new Map<string, PloqConnection[]>();
  for (const connection of chapters.flatMap((chapter) => chapter.connections)) {
    const own = bySource.get(connection.source);
    if (own) own.push(connection);
    else bySource.set(connection.source, [connection]);
  }
  return bySource;
}

interface ChapterNodes {
  connections: ConnectionsBySource;
  themes: readonly PloqTheme[] | undefined;
  scenes: [id: string, node: VtsSceneNode][];
  interactions: [id: string, node: VtsInteractionNode][];
}

const chapterNodes = new WeakMap<PloqChapter, ChapterNodes>();

function getChapterNodes(
  chapter: PloqChapter,
  connections: ConnectionsBySource,
  themes: readonly PloqTheme[] | undefined,
): ChapterNodes {
  const known = chapterNodes.get(chapter);
  if (known?.connections === connections && known.themes === themes) return known;
  const nodes: ChapterNodes = {
    connections,
    themes,
    scenes: chapter.scenes.map((scene) => [scene.id, getSceneNode(scene)]),
    interactions: chapter.interactions.flatMap((interaction) => {
      const node = getInteractionNode(interaction, connections.get(interaction.id) ?? [], themes);
      return node ? [[node.id, node]] : [];
    }),
  };
  chapterNodes.set(chapter, nodes);
  return nodes;
}

function buildManifest(snapshot: PloqSnapshot, startNodeId: string): VtsManifest {
  const { meta } = snapshot.main;
  const { genres, lengthHint } = meta.brief;
  const { required, optional } = detectPloqCapabilities(snapshot);
  return {
    vtsVersion: '1.0',
    runtimeVersion: '1.0',
    gameId: meta.bundleId,
    title: meta.title,
    description: meta.synopsisText.slice(0, 200),
    orientation: 'landscape',
    startNodeId,
    cover: resolveAssetUrl(snapshot.resources, 'images', meta.gameCoverAssetId),
    poster: resolveAssetUrl(snapshot.resources, 'videos', meta.gameVideoAssetId),
    genres,
    language: 'zh-CN',
    estimatedMinutes: (Object.hasOwn(LENGTH_HINT_MINUTES, lengthHint) && LENGTH_HINT_MINUTES[lengthHint]) || 0,
    ageRating: 'ALL',
    contentMode: 'single_player',
    requiredCapabilities: required,
    optionalCapabilities: optional,
    permissions: detectPloqPermissions(snapshot),
  };
}

function buildVariable({ initialValue, min, max, description }: PloqVariable): VtsVariable {
  const isNumber = typeof initialValue === 'number';
  const hint = min !== undefined && max !== undefined ? ` [${min}~${max}]` : '';
  return {
    type: isNumber ? 'number' : typeof initialValue === 'boolean' ? 'boolean' : 'string',
    defaultValue: initialValue,
    description: (description ?? '') + hint,
    cloudSync: false,
    ...(isNumber && min !== undefined && { minValue: min }),
    ...(isNumber && max !== undefined && { maxValue: max }),
  };
}

/** A cache by scene. An edit replaces the records that it changes, so a cached node is never outdated. */
const sceneNodes = new WeakMap<PloqScene, VtsSceneNode>();

function getSceneNode(scene: PloqScene): VtsSceneNode {
  const node = sceneNodes.get(scene) ?? buildSceneNode(scene);
  sceneNodes.set(scene, node);
  return node;
}

interface BuiltInteraction {
  node: VtsInteractionNode | undefined;
  connections: readonly PloqConnection[];
  themes: readonly PloqTheme[] | undefined;
}

const interactionNodes = new WeakMap<PloqInteraction, BuiltInteraction>();

function getInteractionNode(
  interaction: PloqInteraction,
  connections: readonly PloqConnection[],
  themes: readonly PloqTheme[] | undefined,
): VtsInteractionNode | undefined {
  const known = interactionNodes.get(interaction);
  const isGood =
    known?.themes === themes &&
    known?.connections.length === connections.length &&
    connections.every((connection, index) => connection === known.connections[index]);
  if (isGood) return known.node;
  const node = buildInteractionNode(interaction, connections, themes);
  interactionNodes.set(interaction, { node, connections, themes });
  return node;
}

function buildSceneNode(scene: PloqScene): VtsSceneNode {
  const { id, label, totalDuration, videoVolume, slugline, isEntry, endingType } = scene;
  const fx = toWireSceneFx(scene.fx);
  return {
    id,
    type: 'scene',
    title: label,
    video: { src: '', duration: totalDuration, loop: false },
    videoVolume,
    subtitle: slugline,
    handles: scene.handles.map(({ id: handle, timestamp, label: name, loopDuration, loopVolume }) => {
      return { id: handle, timestamp, label: name, loopDuration, loopVolume };
    }),
    isEntry,
    endingType,
    ...(endingType === 'victory' && { endingId: id }),
    ...(fx && { fx }),
  };
}

export function pickEntryScene(chapter?: PloqChapter | null): PloqScene | undefined {
  return chapter?.scenes.find(({ isEntry }) => isEntry) ?? chapter?.scenes[0];
}

const PROP_CATEGORY_LABELS: Partial<Record<PloqProp['category'], string>> = {
  physical: '核心物证',
  testimony: '人证口供',
  timeline: '时间线证据',
};

export function getPropCategoryLabel(category?: PloqProp['category']): string {
  return (category && PROP_CATEGORY_LABELS[category]) ?? '搜集线索';
}
