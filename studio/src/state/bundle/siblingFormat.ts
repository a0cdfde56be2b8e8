/** The `kind` of the sibling canvas product's bundles, and how their values map to the studio's. */
import { parseJson } from '#studio/platform/parseJson.ts';

export const KESTRIN_KIND = 'kestrin-interactive-play-snapshot';
/**
 * Used for a scene or interaction that has neither a usable length nor a video.
 */
export const DEFAULT_SCENE_DURATION_SECONDS = 5;
const STUDIO_BIBLE_CATEGORIES = ['character', 'world', 'setting', 'prop', 'relationship'] as const;
export type BibleCategory = (typeof STUDIO_BIBLE_CATEGORIES)[number];
const BIBLE_CATEGORY_ALIASES = new Map<string, BibleCategory>([
  ['location', 'setting'],
  ['faction', 'world'],
]);

export function isKestrinPloqBundle(texts: ReadonlyMap<string, string>): boolean {
  // A missing or broken manifest gives false here instead of an error, so that the reader reports
  // the problem later.
  const main = parseJson(texts.get('main.json')) as { meta?: { kind?: unknown } } | null | undefined;
  return main?.meta?.kind === KESTRIN_KIND;
}

export function normalizeBibleCategory(category: unknown): BibleCategory {
  const name = typeof category === 'string' ? category.trim().toLowerCase() : '';
  // The studio's own names come first, then the aliases; anything else, such as an empty name,
  // becomes `world`.
  return STUDIO_BIBLE_CATEGORIES.find((known) => known === name) ?? BIBLE_CATEGORY_ALIASES.get(name) ?? 'world';
}
