import { type PloqResources, type PloqScene, resolveAssetUrl, resolveSceneVideoUrl } from '#schema';
import { chooseBackground, type InteractionBackground } from '../story/background.ts';
import type { StoryView } from '../story/events.ts';
import type { Origin, StoryGraph, StoryNode } from '../story/graph.ts';

/** The film or image behind stage and controls. */
export type Picture =
  | {
      kind: 'film';
      address: string;
      /** Seconds into the film. */
      from: number;
      /** Repeats the film from `from` to `to`, or to its end. */
      isLoop?: boolean;
      to?: number;
      /** Shows one frame and doesn't play. */
      isStill?: boolean;
      /** 0 to 1. */
      volume: number;
    }
  /** "stage": as a stage lays a film, so that stickers lie on the same spot of the image as in the studio. */
  | { kind: 'image'; address: string; fit: 'cover' | 'contain' | 'stage' }
  | { kind: 'none' };

export type FilmPicture = Extract<Picture, { kind: 'film' }>;

const NOTHING: Picture = { kind: 'none' };
type Resources = PloqResources | undefined;

/** The picture that belongs to a view. An ending has none, so the last picture stays. */
export function pictureOf(view: StoryView, resources: Resources): Picture | undefined {
  if (view.kind === 'ending') return undefined;
  if (view.kind === 'interaction') {
    const picture = backgroundPicture(view.background, resources);
    const isAnchor = view.node.interaction.stage?.entities.some(({ anchorMode }) => anchorMode === 'reference');
    return picture.kind === 'image' && isAnchor ? { ...picture, fit: 'stage' } : picture;
  }
  const { scene } = view.node;
  if (!scene.videoAssetId) return coverOf(scene, resources);
  return { ...filmOf(scene, resources), from: view.startAt };
}

function backgroundPicture(background: InteractionBackground, resources: Resources): Picture {
  switch (background.kind) {
    case 'none':
      return NOTHING;
    case 'video': {
      const address = resolveAssetUrl(resources, 'videos', background.videoAssetId);
      return { kind: 'film', address, from: 0, isLoop: true, volume: background.volume / 100 };
    }
    case 'held': {
      const address = resolveAssetUrl(resources, 'videos', background.videoAssetId);
      return { kind: 'film', address, from: background.time, isStill: true, volume: 0 };
    }
    case 'still':
    case 'slice': {
      const { scene } = background;
      if (!scene.videoAssetId) return coverOf(scene, resources);
      const film = filmOf(scene, resources);
      if (background.kind === 'still') return { ...film, from: background.time, isStill: true };
      const { start: from, duration, volume } = background;
      return { ...film, from, to: from + duration, isLoop: true, volume: volume / 100 };
    }
  }
}

function filmOf(scene: PloqScene, resources: Resources): FilmPicture {
  const address = resolveSceneVideoUrl(resources, scene.videoAssetId);
  return { kind: 'film', address, from: 0, volume: scene.videoVolume / 100 };
}

function coverOf({ coverAssetId, coverScaleMode: fit }: PloqScene, resources: Resources): Picture {
  const address = resolveAssetUrl(resources, 'images', coverAssetId);
  return address ? { kind: 'image', address, fit } : NOTHING;
}

/** How a node would look if it were entered now. */
export function pictureOfNode(
  graph: StoryGraph,
  node: StoryNode,
  resources: Resources,
  { origin, startAt = 0 }: { origin?: Origin | undefined; startAt?: number } = {},
): Picture | undefined {
  if (node.kind === 'scene') return pictureOf({ kind: 'scene', node, startAt }, resources);
  const background = chooseBackground(graph, node, graph.originNow(node.id, origin));
  return pictureOf({ kind: 'interaction', node, background }, resources);
}

/** The pictures that may come next, for loading ahead. An interaction may also return to the scene it came from. */
export function nextPictures(view: StoryView, graph: StoryGraph, resources: Resources, origin?: Origin): Picture[] {
  if (view.kind === 'ending') return [];
  const nodes = graph.nextNodes(view.node.id);
  const pictures = nodes.map((node) => pictureOfNode(graph, node, resources));
  const back = view.kind === 'interaction' && origin ? graph.find(origin.sceneId) : undefined;
  if (origin && back) pictures.push(pictureOfNode(graph, back, resources, { startAt: origin.time }));
  return pictures.filter((picture) => picture !== undefined);
}
