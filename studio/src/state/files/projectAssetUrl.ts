import { toProjectFileUrl } from '../saving/projectFileUrl.ts';
import { resolveProjectAsset } from './assetResolvers.ts';

/** Returns a project file's address: online while a cloud draft hasn't downloaded it, else on the disk. */
export const projectAssetUrl = (projectRoot: string, relativePath: string): string =>
  resolveProjectAsset(projectRoot, relativePath) || toProjectFileUrl(projectRoot, relativePath);
