/*
 * Brings a whole work to the current format in one pass, part by part, without checking it against
 * a schema. Themes come first, since the loading screen and the interactions depend on them, then
 * chapters with their scenes, interactions and connections. Global connections follow, because
 * they need the nodes of all chapters. Extension variables and chapter indexes are settled last,
 * on the finished chapters. Parts with an unexpected type are mostly passed through as they are.
 */
import { normalizeEndingStages, normalizeEndingTheme } from '../ploq/ending.ts';
import { healControlLayout } from '../ploq/control-layout.ts';
import { normalizeInteractionLayout } from '../ploq/interaction-layout.ts';
import type { PloqSnapshot } from '../ploq/main.ts';
import { resolveActiveTheme } from '../ploq/theme.ts';
import { normalizeConnections } from './connectionNormalizer.ts';
import { normalizeInteractionNode } from './interactionNormalizer.ts';
import { normalizeLoadingScreen } from './loadingScreen.ts';
import { pruneOrphanExtensionResultVariables, syncExtensionResultVariables } from './resultVariables.ts';
import { normalizeSceneNode } from './sceneNormalizer.ts';
import { isPlainObject } from './schemaSalvage.ts';

declare function structuredClone<T>(value: T): T;

/** Converts a work to the current format, without validation. Copies it whole, so call it per opening, not per edit. */
export const normalizePloqSnapshot = <T>(snapshot: T): T =>
  isPlainObject(snapshot) ? normalizeOwnPloqSnapshot(safeClone(snapshot) as T) : snapshot;

/** Like `normalizePloqSnapshot`, but changes the given work. Only for callers that don't share the work with others. */
export function normalizeOwnPloqSnapshot<T>(snapshot: T): T {
  if (!isPlainObject(snapshot)) return snapshot;
  const work = snapshot as unknown as PloqSnapshot;
  const main = isPlainObject(work.main) ? work.main : undefined;
  if (main) {
    if (Array.isArray(main.themes)) main.themes = main.themes.map(normalizeTheme) as typeof main.themes;
    // This reads the themes that have just been healed, so it must stay after the line above.
    main.loadingScreen = normalizeLoadingScreen(main.loadingScreen, main.themes, main.meta?.screenOrientation);
  }
  // The layout of the active interaction theme is passed to each interaction below, so it has to
  // be resolved from the healed themes before any chapter is converted.
  const layout = resolveActiveTheme(main?.themes, 'interaction')?.layout;

  // Both lists are filled while the chapters are converted and hold the healed nodes of the whole
  // work, for the global connections.
  const scenes: unknown[] = [];
  const interactions: unknown[] = [];
  const normalizeChapter = (raw: unknown) => {
    if (!isPlainObject(raw)) return raw;
    const chapter = { ...raw };
    if (Array.isArray(chapter.scenes)) chapter.scenes = chapter.scenes.map(normalizeSceneNode);
    if (Array.isArray(chapter.interactions)) {
      chapter.interactions = chapter.interactions.map((node) => normalizeInteractionNode(node, layout));
    }
    // Connections inside a chapter are matched against its own nodes only, and these must be
    // healed already: a scene may have just received its end handle.
    const ownScenes = listOrEmpty(chapter.scenes);
    const ownInteractions = listOrEmpty(chapter.interactions);
    if (Array.isArray(chapter.connections)) {
      chapter.connections = normalizeConnections(chapter.connections, ownScenes, ownInteractions);
    }
    scenes.push(...ownScenes);
    interactions.push(...ownInteractions);
    return chapter;
  };
  if (Array.isArray(work.chapters)) work.chapters = work.chapters.map(normalizeChapter) as typeof work.chapters;

  if (main) {
    // This can't move above the chapters: until they are converted, `scenes` and `interactions`
    // are empty.
    if (Array.isArray(main.globalConnections)) {
      const connections = normalizeConnections(main.globalConnections, scenes, interactions);
      main.globalConnections = connections as typeof main.globalConnections;
    }
    const { controlLayout, healed } = healControlLayout(main, work.runtimeExtensions);
    if (healed) main.controlLayout = controlLayout;
  }
  // The order matters: the sync first updates entries whose name is now provided by another view,
  // then the pruning removes the names that no mounted view declares.
  syncExtensionResultVariables(work);
  pruneOrphanExtensionResultVariables(work);
  return normalizeChapterIndexes(work) as T;
}

export function safeClone<T>(value: T): T {
  try {
    // The way through JSON drops members that are `undefined` and turns dates into strings. It
    // throws on cycles and on big integers, and for those `structuredClone` takes over.
    return JSON.parse(JSON.stringify(value)) as T;
  } catch {
    try {
      return structuredClone(value);
    } catch {
      return value;
    }
  }
}

function normalizeTheme(theme: unknown): unknown {
  if (!isPlainObject(theme)) return theme;
  // `ending` is handled here and not in `normalizeThemeStyle`, so callers that use only the latter
  // get it back unchanged.
  return normalizeThemeStyle(theme.ending ? { ...theme, ending: normalizeEndingTheme(theme.ending) } : theme);
}

/** Converts the parts of a theme that older versions stored differently, so that the theme can be parsed. */
export function normalizeThemeStyle(theme: unknown): unknown {
  if (!isPlainObject(theme)) return theme;
  // Fields are replaced in a shallow copy, so the given theme keeps its old `endingStage` and
  // `layout`.
  const healed = { ...theme };
  if (healed.endingStage) healed.endingStage = normalizeEndingStages(healed.endingStage);
  if (healed.layout) healed.layout = normalizeInteractionLayout(healed.layout);
  return healed;
}

/** Sets `index` to the position in the work, both in the chapters and in the manifest's references. In place. */
export function normalizeChapterIndexes<T>(snapshot: T): T {
  if (!isPlainObject(snapshot)) return snapshot;
  // Maps each `unitId` to its place, so references can be numbered whatever their own order. With
  // chapters `one` and `two`, a reference to `two` gets 1 even if it is listed first. If an id
  // occurs twice, the later chapter counts.
  const positions = new Map<string, number>();
  for (const [index, chapter] of listOrEmpty(snapshot.chapters).entries()) {
    if (!isPlainObject(chapter)) continue;
    // Entries that aren't objects are skipped but still take up a place, so `index` matches the
    // position in the array.
    chapter.index = index;
    if (typeof chapter.unitId === 'string') positions.set(chapter.unitId, index);
  }
  const references = isPlainObject(snapshot.main) ? listOrEmpty(snapshot.main.chapters) : [];
  for (const reference of references) {
    if (!isPlainObject(reference)) continue;
    // A reference without a matching chapter keeps the index it had.
    reference.index = positions.get(reference.unitId as string) ?? reference.index;
  }
  return snapshot;
}

function listOrEmpty(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
