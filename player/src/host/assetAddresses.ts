import type { LocalPathResolver } from '#schema';

/** In cloud drafts, assets may have web addresses instead of paths. */
const isAddress = (text: string) => text.startsWith('//') || /^[a-z][a-z\d+.-]+:/i.test(text);

/**
 * Resolves paths to files of the project, which the studio serves to its pages. Without a project folder, files have no
 * address.
 */
export function projectFiles(root: string | undefined): LocalPathResolver {
  return (path) => {
    if (isAddress(path)) return path;
    if (!root) return '';
    const full = `${root}/${path}`.replaceAll('\\', '/').replace(/^(?=[a-z]:)/i, '/');
    return `vantoro-local://local${encodeURI(full).replaceAll('#', '%23').replaceAll('?', '%3F')}`;
  };
}

/** The media files of an exported work, by asset id and by path. */
export type MediaIndex = Record<string, { relativePath: string; fileName: string; size: number }>;

export function exportedFiles(index: MediaIndex): LocalPathResolver {
  return (path) => {
    if (isAddress(path)) return path;
    const entry = Object.hasOwn(index, path) ? index[path] : undefined;
    return entry ? `./assets/${entry.fileName}` : '';
  };
}
