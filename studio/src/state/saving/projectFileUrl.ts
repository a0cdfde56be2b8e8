import { logicalAssetPath } from '#schema';
import { encodeLocalUrlPath } from '#studio/platform/localUrl.ts';

const DRIVE = /^[A-Za-z]:\//;

/** The address under which the page loads a project's file. */
export function toProjectFileUrl(projectRoot: string, relativePath: string): string {
  const root = projectRoot.replaceAll('\\', '/').replace(/\/+$/, '');
  const path = logicalAssetPath(relativePath.replaceAll('\\', '/')).replace(/^\/+/, '');
  const absolute = DRIVE.test(path) ? path : `${root}/${path}`.replace(/\/{2,}/g, '/');
  return `vantoro-local://local${encodeLocalUrlPath(DRIVE.test(absolute) ? `/${absolute}` : absolute)}`;
}
