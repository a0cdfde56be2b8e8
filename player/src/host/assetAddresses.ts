import type { LocalPathResolver } from '#schema';

/** Cloud drafts name web addresses where a path would stand. */
const isAddress = (text: string) => text.startsWith('//') || /^[a-z][a-z\d+.-]+:/i.test(text);

/** Files of the project folder, which the studio serves to its pages. A browser without a folder knows none. */
export function projectFiles(root: string | undefined): LocalPathResolver {
  return (path) => {
    if (isAddress(path)) return path;
    if (!root) return '';
    const full = `${root}/${path}`.replaceAll('\\', '/').replace(/^(?=[a-z]:)/i, '/');
    return `vantoro-local://local${encodeURI(full).replaceAll('#', '%23').replaceAll('?', '%3F')}`;
  };
}

/** What an exported work's media are called, by id and by path. */
export type MediaIndex = Record<string, { relativePath: string; fileName: string; size: number }>;

export function exportedFiles(index: MediaIndex): LocalPathResolver {
  return (path) => {
    if (isAddress(path)) return path;
    const entry = Object.hasOwn(index, path) ? index[path] : undefined;
    return entry ? `./assets/${entry.fileName}` : '';
  };
}
