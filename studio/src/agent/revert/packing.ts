/** How the states of a task are kept: what they share with the work before the task is named, and the rest written once. */
import type { PloqSnapshot } from '#schema';

/**
 * The values of a record by their places in `parts`. Below zero they are those of the record that it came from: the value of
 * the same name, or the items of that list, counted from -1.
 */
type PackedRecord = Record<string, number | number[]>;
type Fields = Readonly<Record<string, unknown>>;

/** As in a checkpoint's file. In those of earlier versions the states come from nothing. */
export interface PackedStates {
  steps: Record<string, PackedRecord>;
  parts: unknown[];
  /** The chapters that the task has changed, to which the states' lists lead. */
  chapters?: PackedRecord[];
  /** For each of them, which chapter of the work before the task it came from. */
  origins?: number[];
}

/** Gives each different part a place, in the order in which they come. */
function createPlaces() {
  const places = new Map<unknown, number>();
  const placeOf = (part: unknown) => places.get(part) ?? places.set(part, places.size).size - 1;
  return { placeOf, list: () => [...places.keys()] };
}

/** Looks a part up in a list of the work before the task. */
function createLookup() {
  const placesOf = new Map<unknown, ReadonlyMap<unknown, number>>();
  return (list: unknown, part: unknown) => {
    if (!Array.isArray(list)) return undefined;
    const places = placesOf.get(list) ?? new Map(list.map((item, index) => [item, index]));
    placesOf.set(list, places);
    return places.get(part);
  };
}

/** A task may change one chapter a hundred times, so what its states share is written once, down to the single node. */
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
  // The first versions have the chapters among the parts.
  if (!chapters) return unpack(state) as unknown as PloqSnapshot;
  const { chapters: list, ...sections } = state;
  const chapterAt = (place: number) =>
    place < 0 ? anchor?.chapters[-1 - place] : unpack(chapters[place]!, anchor?.chapters[origins[place]!]);
  return { ...unpack(sections, { ...anchor }), chapters: (list as number[]).map(chapterAt) } as PloqSnapshot;
}
