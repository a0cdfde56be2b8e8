/** Encodes a file path for a URL. File names may contain "#" and "?", which would end the URL's path. */
export function encodeLocalUrlPath(path: string): string {
  return encodeURI(path).replaceAll('#', '%23').replaceAll('?', '%3F');
}

export const decodeLocalUrlPath = (path: string): string => decodeURIComponent(path);
