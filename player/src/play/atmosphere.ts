/** The music and the effects of a node: its own, or those of the active theme. */
import {
  type BackgroundMusic,
  type CinematicFx,
  type PloqTheme,
  type PloqZoneMusic,
  resolveActiveTheme,
  resolveCinematicFx,
} from '#schema';
import type { StoryNode } from '../story/graph.ts';

const NO_EFFECTS: CinematicFx = {};
type Themes = readonly PloqTheme[];

export function effectsOf(node: StoryNode, themes: Themes): CinematicFx {
  if (node.kind === 'scene') return node.scene.fx ?? NO_EFFECTS;
  const { fx, inheritThemeFx } = node.interaction;
  return resolveCinematicFx(resolveActiveTheme(themes)?.fx, fx, inheritThemeFx);
}

/** Scenes have no music but that of their zone. */
export function musicOf(node: StoryNode, themes: Themes): BackgroundMusic | undefined {
  if (node.kind === 'scene') return undefined;
  const { bgm, inheritThemeBgm } = node.interaction;
  return inheritThemeBgm ? resolveActiveTheme(themes)?.bgm : bgm;
}

export const zoneOf = (node: StoryNode): PloqZoneMusic | undefined =>
  node.kind === 'scene' ? node.scene.zoneMusic : node.interaction.zoneMusic;

export const isSameZone = (a: StoryNode, b: StoryNode): boolean =>
  (zoneOf(a)?.audioAssetId ?? '') === (zoneOf(b)?.audioAssetId ?? '');
