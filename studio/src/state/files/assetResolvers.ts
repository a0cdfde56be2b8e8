/**
 * Resolvers turn the project paths in story data into addresses that pages can load. Each open project has one, and the
 * active project's resolver is used for the story.
 */
import { setLocalPathResolver } from '#schema';

export type AssetResolver = (reference: string) => string;

const resolvers = new Map<string, AssetResolver>();
let activeRoot: string | null = null;

/** Returns the same key for a folder, whichever slashes and drive letter case its path has. */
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

/** Resolves a reference in any open project; empty if the project has no resolver. */
export function resolveProjectAsset(projectRoot: string, reference: string): string {
  return resolvers.get(normalizeRootKey(projectRoot))?.(reference) ?? '';
}

const resolveInActiveProject: AssetResolver = (path) =>
  activeRoot === null ? '' : resolveProjectAsset(activeRoot, path);
