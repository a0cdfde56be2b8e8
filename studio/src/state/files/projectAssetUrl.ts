import { toProjectFileUrl } from '../saving/projectFileUrl.ts';
import { resolveProjectAsset } from './assetResolvers.ts';

/** Where the page finds a file of the project: online while a cloud draft hasn't fetched it, else on the disk. */
export const projectAssetUrl = (projectRoot: string, relativePath: string): string =>
  resolveProjectAsset(projectRoot, relativePath) || toProjectFileUrl(projectRoot, relativePath);
