/**
 * Story data names media by their path in the project. Each open project has a resolver that makes addresses of them, and
 * the active one answers for the references in the story.
 */
import { setLocalPathResolver } from '#schema';

export type AssetResolver = (reference: string) => string;

const resolvers = new Map<string, AssetResolver>();
let activeRoot: string | null = null;

/** One key for a folder, whichever slashes and drive letter it is written with. */
export function normalizeRootKey(projectRoot: string): string {
  const path = projectRoot.replace(/[\\/]+/g, '/').replace(/\/$/, '');
  return path.replace(/^[A-Z](?=:)/, (drive) => drive.toLowerCase());
}

export function registerProjectResolver(projectRoot: string, resolver: AssetResolver): void {
  setLocalPathResolver(resolveInActiveProject);
  resolvers.set(normalizeRootKey(projectRoot), resolver);
}

export function unregisterProjectResolver(projectRoot: string): void {
  const key = normalizeRootKey(projectRoot);
  resolvers.delete(key);
  if (activeRoot === key) activeRoot = null;
}

export function setActiveProjectRoot(projectRoot: string | null): void {
  activeRoot = projectRoot === null ? null : normalizeRootKey(projectRoot);
}

/** Also for a project that isn't the active one; the empty text without a resolver. */
export function resolveProjectAsset(projectRoot: string, reference: string): string {
  return resolvers.get(normalizeRootKey(projectRoot))?.(reference) ?? '';
}

const resolveInActiveProject: AssetResolver = (path) =>
  activeRoot === null ? '' : resolveProjectAsset(activeRoot, path);
