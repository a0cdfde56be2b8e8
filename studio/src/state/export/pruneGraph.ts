/** Removes from a work what viewers can't reach, for a build. */
import {
  logicalAssetPath,
  pickEntryScene,
  type PloqAssetFolder,
  PloqAssetKindSchema,
  type PloqChapter,
  type PloqSnapshot,
} from '#schema';
import { filterChanged } from '../edits/records.ts';

/** Removes scenes and interactions that viewers can't reach. Empty chapters stay: the player finds them by index. */
export function retainReachableGraph(snapshot: PloqSnapshot): PloqSnapshot {
  const { main, chapters } = snapshot;
  // Without chapters there is no entry scene, and the walk would reach nothing and drop every
  // global connection. Only the pool is trimmed then.
  if (chapters.length === 0) return retainReferencedResources(snapshot);
  const reached = reachableNodes(snapshot);
  const isKept = ({ source, target }: { source: string; target: string }) => reached.has(source) && reached.has(target);
  // The pool is trimmed after the graph, so an asset that only a removed scene mentions goes too.
  return retainReferencedResources({
    ...snapshot,
    main: { ...main, globalConnections: filterChanged(main.globalConnections, isKept) },
    chapters: chapters.map((chapter) => trimChapter(chapter, reached)),
  });
}

/**
 * Walks the connections from the entry scene of every chapter, so a chapter's entry stays even if
 * nothing leads to it.
 */
function reachableNodes({ main, chapters }: PloqSnapshot): ReadonlySet<string> {
  // Guards against connections whose target no longer exists in a chapter.
  const nodes = new Set(
    chapters.flatMap(({ scenes, interactions }) => [...scenes, ...interactions].map(({ id }) => id)),
  );
  const targets = new Map<string, string[]>();
  // Global connections take part in the walk because they can lead from one chapter into another.
  for (const { source, target } of [...chapters.flatMap(({ connections }) => connections), ...main.globalConnections]) {
    const known = targets.get(source);
    if (known) known.push(target);
    else targets.set(source, [target]);
  }
  const reached = new Set(chapters.flatMap((chapter) => pickEntryScene(chapter)?.id ?? []));
  // The loop also visits nodes that are added to the set while it runs.
  for (const id of reached) {
    for (const target of targets.get(id) ?? []) if (nodes.has(target)) reached.add(target);
  }
  return reached;
}

function trimChapter(chapter: PloqChapter, reached: ReadonlySet<string>): PloqChapter {
  const isReached = ({ id }: { id: string }) => reached.has(id);
  const scenes = filterChanged(chapter.scenes, isReached);
  const interactions = filterChanged(chapter.interactions, isReached);
  const connections = filterChanged(
    chapter.connections,
    ({ source, target }) => reached.has(source) && reached.has(target),
  );
  // An emptied chapter gives up its cover, or the cover's id would keep the picture in the pool.
  const isEmpty = scenes.length === 0 && interactions.length === 0;
  return { ...chapter, scenes, interactions, connections, ...(isEmpty && { coverImageAssetId: '' }) };
}

/** Removes unused assets from the pool. An id anywhere counts as a use, since extensions store ids in any field. */
function retainReferencedResources(snapshot: PloqSnapshot): PloqSnapshot {
  const { resources, ...story } = snapshot;
  if (!resources) return snapshot;
  const texts = new Set<string>();
  // The pool itself is left out of the search. Otherwise each asset's own id would count as its
  // use and nothing would be removed.
  collectTexts(story, texts);
  const trimmed = { ...resources };
  for (const kind of PloqAssetKindSchema.options) {
    const root = resources[kind];
    if (root) trimmed[kind] = trimFolder(root, texts);
  }
  return { ...snapshot, resources: trimmed };
}

function collectTexts(value: unknown, texts: Set<string>): void {
  // Only a whole string counts as an id: "img-note" keeps that asset, but a sentence containing it
  // doesn't. Property names aren't collected.
  if (typeof value === 'string') texts.add(logicalAssetPath(value.trim()));
  else if (typeof value === 'object' && value !== null) {
    for (const member of Object.values(value)) collectTexts(member, texts);
  }
}

function trimFolder(folder: PloqAssetFolder, texts: ReadonlySet<string>): PloqAssetFolder {
  // Subfolders are trimmed before they are tested, so a folder that holds only emptied folders
  // disappears as well. The root is never tested and stays even when empty.
  const children = folder.children
    .map((child) => trimFolder(child, texts))
    .filter((child) => child.assets.length > 0 || child.children.length > 0);
  return { ...folder, assets: folder.assets.filter(({ id }) => texts.has(id)), children };
}
