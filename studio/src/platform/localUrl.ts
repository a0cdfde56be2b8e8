/** "#" and "?" are ordinary characters in a file name, but would end an address's path. */
export function encodeLocalUrlPath(path: string): string {
  return encodeURI(path).replaceAll('#', '%23').replaceAll('?', '%3F');
}

export const decodeLocalUrlPath = (path: string): string => decodeURIComponent(path);
