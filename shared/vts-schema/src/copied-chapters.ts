/** Gives hand-copied chapters new ids, so that edits of a copy don't go to the original. */
import type { PloqChapter } from './ploq/chapter.ts';
import type { PloqCommercialPoint } from './ploq/commercial.ts';
import type { PloqSnapshot } from './ploq/main.ts';

type Rename = (id: string) => string;

/** Renews repeated ids in place, and gives copies their own prices and bindings. Returns the changed chapters. */
export function renewCopiedChapters(work: PloqSnapshot): PloqChapter[] {
  const { main, chapters } = work;
  const ownUnitId = idsInTurn(chapters.map(({ unitId }) => unitId));
  const ownNodeId = idsInTurn(chapters.flatMap(nodeIdsOf));
  return chapters.filter((chapter, index) => {
    const originalId = chapter.unitId;
    const newIds = new Map([...new Set(nodeIdsOf(chapter))].map((id) => [id, ownNodeId(id)]));
    const renamed = [...newIds].filter(([id, newId]) => id !== newId);
    chapter.unitId = ownUnitId(originalId);
    const isCopy = chapter.unitId !== originalId;
    if (!isCopy && renamed.length === 0) return false;

    const rename: Rename = (id) => newIds.get(id) ?? id;
    const reference = main.chapters[index];
    if (reference) reference.unitId = chapter.unitId;
    for (const node of [...chapter.scenes, ...chapter.interactions]) {
      node.id = rename(node.id);
      if (isCopy && node.unitId === originalId) node.unitId = chapter.unitId;
    }
    for (const connection of chapter.connections) {
      connection.source = rename(connection.source);
      connection.target = rename(connection.target);
    }
    const { commercial } = main;
    if (commercial) {
      const follow = (point: PloqCommercialPoint) => pointsOf(point, originalId, chapter.unitId, rename);
      commercial.points = commercial.points.flatMap(follow);
    }
    for (const { bindings } of [...(work.runtimeExtensions ?? []), ...(work.officialExtensions ?? [])]) {
      const copies = renamed.flatMap(([id, newId]) =>
        bindings.filter(({ nodeId }) => nodeId === id).map((binding) => ({ ...binding, nodeId: newId })),
      );
      bindings.push(...copies.map((binding) => ({ ...binding, id: `${binding.id}-${binding.nodeId}` })));
    }
    const places = work.variables.starMap?.presentation.nodePositions ?? {};
    for (const [id, newId] of renamed) if (Object.hasOwn(places, id)) places[newId] = places[id]!;
    return true;
  });
}

const nodeIdsOf = ({ scenes, interactions }: PloqChapter) => [...scenes, ...interactions].map(({ id }) => id);

/** Makes a function that numbers repeated ids: "a", "a-2", "a-3". Each opening thus gives the same ids. */
function idsInTurn(ids: readonly string[]): Rename {
  const known = new Set(ids);
  const given = new Set<string>();
  return (id) => {
    let own = id;
    for (let number = 2; given.has(id) && known.has(own); number++) own = `${id}-${number}`;
    known.add(own);
    given.add(own);
    return own;
  };
}

/** Adapts a price to a chapter's new ids. A copied chapter gets its own price and is sold separately. */
function pointsOf(
  point: PloqCommercialPoint,
  originalId: string,
  unitId: string,
  rename: Rename,
): PloqCommercialPoint[] {
  const { target, pointId, entitlementKey } = point;
  if (target.chapterUnitId !== originalId) return [point];
  const followed =
    target.kind === 'selectExit'
      ? { ...target, chapterUnitId: unitId, interactionId: rename(target.interactionId) }
      : { ...target, chapterUnitId: unitId };
  if (unitId === originalId) return [{ ...point, target: followed }];
  const copy = { pointId: `${pointId}-${unitId}`, entitlementKey: `${entitlementKey}-${unitId}`, target: followed };
  return [point, { ...point, ...copy }];
}
