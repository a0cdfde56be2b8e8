/** The selection of cards and rows. */

export interface AssetSelection {
  /** Paths in the project. */
  paths: ReadonlySet<string>;
  /** The path from which Shift selects a range. */
  anchor: string | null;
}

export const NO_SELECTION: AssetSelection = { paths: new Set(), anchor: null };

export const selectOnly = (path: string): AssetSelection => ({ paths: new Set([path]), anchor: path });

export const selectAll = (shown: readonly { relativePath: string }[]): AssetSelection => ({
  paths: new Set(shown.map(({ relativePath }) => relativePath)),
  anchor: shown[0]?.relativePath ?? null,
});

/** The selection after a click with Ctrl or Shift; null for a click that counts as a plain one. */
export function extendSelection(
  { paths, anchor }: AssetSelection,
  path: string,
  keys: Pick<MouseEvent, 'ctrlKey' | 'metaKey' | 'shiftKey'>,
  shown: readonly { relativePath: string }[],
): AssetSelection | null {
  if (keys.ctrlKey || keys.metaKey) {
    const toggled = new Set(paths);
    if (!toggled.delete(path)) toggled.add(path);
    return { paths: toggled, anchor: path };
  }
  if (!keys.shiftKey) return null;
  const ends = [anchor, path].map((end) => shown.findIndex(({ relativePath }) => relativePath === end));
  if (ends.includes(-1)) return null;
  const range = shown.slice(Math.min(...ends), Math.max(...ends) + 1);
  return { paths: new Set(range.map(({ relativePath }) => relativePath)), anchor };
}
