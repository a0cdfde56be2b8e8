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

/** Scenes have no music but that of their zone, which also takes the place of the theme's. */
export function musicOf(node: StoryNode, themes: Themes): BackgroundMusic | undefined {
  if (node.kind === 'scene') return undefined;
  const { bgm, inheritThemeBgm, zoneMusic } = node.interaction;
  if (!inheritThemeBgm) return bgm;
  return zoneMusic?.audioAssetId ? undefined : resolveActiveTheme(themes)?.bgm;
}

export const zoneOf = (node: StoryNode): PloqZoneMusic | undefined =>
  node.kind === 'scene' ? node.scene.zoneMusic : node.interaction.zoneMusic;

export const isSameZone = (a: StoryNode, b: StoryNode): boolean =>
  (zoneOf(a)?.audioAssetId ?? '') === (zoneOf(b)?.audioAssetId ?? '');
