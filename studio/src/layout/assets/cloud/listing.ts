/** Names, filters and groups the assets of a canvas or library. */
import type { TranslateFn } from '#studio/i18n/language.tsx';
import type { CloudAssetItem, CloudLibraryCategory, CloudMediaType, TypeCounts } from './client.ts';
import { twoDigits } from '#studio/state/media/formatMedia.ts';

const KIND_TO_TYPE: Readonly<Record<string, CloudMediaType>> = { images: 'image', videos: 'video', audios: 'audio' };

export const kindOfType = (type: CloudMediaType): string | undefined =>
  Object.keys(KIND_TO_TYPE).find((kind) => KIND_TO_TYPE[kind] === type);

export interface CloudFilter {
  kind: string | undefined;
  searchQuery: string;
}

/** Many asset ids contain their creation time in milliseconds. Returns it in the form "0314-0926". */
function timestampLabelOf(itemId: string): string | undefined {
  const [digits] = /\d{13}/.exec(itemId) ?? [];
  if (!digits) return undefined;
  const time = new Date(Number(digits));
  const [month, day, hours, minutes] = [time.getMonth() + 1, time.getDate(), time.getHours(), time.getMinutes()].map(
    twoDigits,
  );
  return `${month}${day}-${hours}${minutes}`;
}

/** Adds a suffix to equal names. Needs the unfiltered list, or a filter would change the names. */
export function buildCloudAssetDisplayNames(items: readonly CloudAssetItem[]): Map<string, string> {
  const totals = new Map<string, number>();
  for (const { name } of items) totals.set(name, (totals.get(name) ?? 0) + 1);
  const met = new Map<string, number>();
  const given = new Set<string>();
  const displayNameOf = ({ id, name }: CloudAssetItem) => {
    const total = totals.get(name) ?? 0;
    if (total === 1) return name;
    const ordinal = (met.get(name) ?? 0) + 1;
    met.set(name, ordinal);
    const suffixed = `${name}-${timestampLabelOf(id) ?? twoDigits(ordinal).padStart(String(total).length, '0')}`;
    let free = suffixed;
    for (let number = 2; given.has(free); number++) free = `${suffixed}-${number}`;
    return free;
  };
  return new Map(
    items.map((item) => {
      const name = displayNameOf(item);
      given.add(name);
      return [item.id, name];
    }),
  );
}

/**
 * Filters assets by search text and by kind, except that the kind "animation" keeps all. Searching for the name of a
 * canvas finds all of its assets.
 */
export function filterCloudItems(items: readonly CloudAssetItem[], filter: CloudFilter, nodeLabel: string) {
  const wantedType = KIND_TO_TYPE[filter.kind ?? ''];
  const query = filter.searchQuery.trim().toLowerCase();
  return items.filter(
    ({ name, type }) => (!wantedType || type === wantedType) && `${nodeLabel}-${name}`.toLowerCase().includes(query),
  );
}

/** The count to show before the content is loaded. Null if it can't be known with this filter. */
export function resolveFilterCount(
  full: number | null | undefined,
  byType: TypeCounts | undefined,
  { kind, searchQuery }: CloudFilter,
): number | null {
  if (searchQuery.trim()) return null;
  if (!kind) return full ?? null;
  const type = KIND_TO_TYPE[kind];
  return (type && byType?.[type]) ?? null;
}

export interface CloudGrouping {
  groupings: readonly CloudLibraryCategory[];
  keyOf: (item: CloudAssetItem) => string | undefined;
}

export const buildMediaTypeGrouping = (t: TranslateFn): CloudGrouping => ({
  groupings: [
    { id: 'image', name: t('left_sidebar.resources.type_image', '图片') },
    { id: 'video', name: t('left_sidebar.resources.type_video', '视频') },
    { id: 'audio', name: t('left_sidebar.resources.type_audio', '音频') },
  ],
  keyOf: ({ type }) => type,
});

export const buildCategoryGrouping = (categories: readonly CloudLibraryCategory[]): CloudGrouping => ({
  groupings: categories,
  keyOf: ({ categoryId }) => categoryId,
});

/** Sorts assets into their groups, and leaves out empty groups. Assets without a group come last. */
export function groupItems(items: readonly CloudAssetItem[], { groupings, keyOf }: CloudGrouping, t: TranslateFn) {
  const groups = new Map(groupings.map((group) => [group.id, { ...group, items: [] as CloudAssetItem[] }]));
  const name = t('left_sidebar.resources.cloud_uncategorized', '未分类');
  const rest = { id: '_none', name, items: [] as CloudAssetItem[] };
  for (const item of items) (groups.get(keyOf(item) ?? '') ?? rest).items.push(item);
  return [...groups.values(), rest].filter((group) => group.items.length > 0);
}
