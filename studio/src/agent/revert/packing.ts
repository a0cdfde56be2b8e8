/** Packs a task's checkpoints. Parts that are as before the task become references, each other part is written once. */
import type { PloqSnapshot } from '#schema';

/**
 * A record with indexes into `parts` instead of values. Negative indexes refer to the record before the task: -1 is
 * its field of the same name. In a list, -1 is the old list's first item, -2 its second.
 */
type PackedRecord = Record<string, number | number[]>;
type Fields = Readonly<Record<string, unknown>>;

/** The steps' states as a checkpoint file has them. In files of earlier versions no index is negative. */
export interface PackedStates {
  steps: Record<string, PackedRecord>;
  parts: unknown[];
  /** The chapters that differ from before the task. The chapter lists of the steps contain indexes into this list. */
  chapters?: PackedRecord[];
  /** For each of these chapters, its index in the work before the task; -1 for a new one. */
  origins?: number[];
}

/** Numbers the parts in the order in which they come. A part that comes again keeps its number. */
function createPlaces() {
  const places = new Map<unknown, number>();
  const placeOf = (part: unknown) => places.get(part) ?? places.set(part, places.size).size - 1;
  return { placeOf, list: () => [...places.keys()] };
}

/** Finds the index of a part in a list of the work before the task. */
function createLookup() {
  const placesOf = new Map<unknown, ReadonlyMap<unknown, number>>();
  return (list: unknown, part: unknown) => {
    if (!Array.isArray(list)) return undefined;
    const places = placesOf.get(list) ?? new Map(list.map((item, index) => [item, index]));
    placesOf.set(list, places);
    return places.get(part);
  };
}

/** Packs the work as it was before each step. What the states share, down to the single node, is written once. */
export function packStates(anchor: PloqSnapshot, steps: ReadonlyMap<string, PloqSnapshot>): PackedStates {
  const parts = createPlaces();
  const chapters = createPlaces();
  const find = createLookup();
  const packList = (list: readonly unknown[], before: unknown, placeOf = parts.placeOf) =>
    list.map((item) => {
      const place = find(before, item);
      return place === undefined ? placeOf(item) : -1 - place;
    });
  const pack = (record: Fields, before: Fields = {}): PackedRecord =>
    Object.fromEntries(
      Object.entries(record)
        .filter(([, part]) => part !== undefined)
        .map(([key, part]) => {
          if (Array.isArray(part)) return [key, packList(part, before[key])];
          return [key, part === before[key] ? -1 : parts.placeOf(part)];
        }),
    );
  const packedSteps = [...steps].map(([id, { chapters: list, ...sections }]) => [
    id,
    { ...pack(sections, { ...anchor }), chapters: packList(list, anchor.chapters, chapters.placeOf) },
  ]);
  const changed = chapters.list() as PloqSnapshot['chapters'];
  const origins = changed.map(({ unitId }) => anchor.chapters.findIndex((chapter) => chapter.unitId === unitId));
  return {
    steps: Object.fromEntries(packedSteps),
    chapters: changed.map((chapter, index) => pack(chapter, anchor.chapters[origins[index]!])),
    origins,
    parts: parts.list(),
  };
}

export function unpackState(
  { parts, chapters, origins = [] }: PackedStates,
  state: PackedRecord,
  anchor?: PloqSnapshot,
): PloqSnapshot {
  const unpack = (record: PackedRecord, before: Fields = {}) =>
    Object.fromEntries(
      Object.entries(record).map(([key, at]) => {
        if (!Array.isArray(at)) return [key, at < 0 ? before[key] : parts[at]];
        const list = before[key] as unknown[];
        return [key, at.map((place) => (place < 0 ? list[-1 - place] : parts[place]))];
      }),
    );
  // In some old files, the chapters are in `parts`.
  if (!chapters) return unpack(state) as unknown as PloqSnapshot;
  const { chapters: list, ...sections } = state;
  const chapterAt = (place: number) =>
    place < 0 ? anchor?.chapters[-1 - place] : unpack(chapters[place]!, anchor?.chapters[origins[place]!]);
  return { ...unpack(sections, { ...anchor }), chapters: (list as number[]).map(chapterAt) } as PloqSnapshot;
}
