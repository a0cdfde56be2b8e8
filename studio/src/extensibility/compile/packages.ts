/** Finds imported packages in the extension's own folder. Nothing is ever downloaded from a registry. */
import { normalizeRuntimePath } from '#studio/state/files/runtimeManifest.ts';
import { findModule, type SourceReader } from './bundler.ts';
import { dependencyLockHash, sortedEntries } from './dependencyLock.ts';
import { packageNameOf, SUFFIXES } from './modulePaths.ts';

const PACKAGE_ROOTS = ['node_modules', 'vendor'];

/** Matches imports that can't be packages, such as addresses, absolute paths and "node:fs". */
const NO_PACKAGE_RE = /^\/|[\\:?#]/;

export function resolveRuntimeDependencies({
  declared,
  read,
}: {
  declared: Readonly<Record<string, string>>;
  read: SourceReader;
}) {
  const versions: Record<string, string> = {};
  return {
    /** The packages that the manifest declares, and those that are imported without being declared. */
    get dependencies(): Record<string, string> {
      const found = sortedEntries(versions).map(([name, version]) => [name, version.replace(/^(?=\d)/, '^')]);
      return { ...declared, ...Object.fromEntries(found.filter(([name]) => !Object.hasOwn(declared, name!))) };
    },
    get lockHash(): string {
      return dependencyLockHash(this.dependencies, versions);
    },
    async resolve(specifier: string) {
      if (NO_PACKAGE_RE.test(specifier)) return null;
      const { name, subpath } = packageNameOf(specifier);
      for (const root of PACKAGE_ROOTS) {
        const base = normalizeRuntimePath(`${root}/${name}`);
        const { main = '', version } = await readPackageManifest(`${base}/package.json`, read);
        const module = await findModule(normalizeRuntimePath(`${base}/${subpath || main}`), SUFFIXES, read);
        if (!module) continue;
        versions[name] = version || (root === 'vendor' ? 'file:vendor' : (declared[name] ?? 'unversioned'));
        return module;
      }
      return null;
    },
  };
}

async function readPackageManifest(path: string, read: SourceReader) {
  const { main, version } = (JSON.parse((await read(path)) ?? 'null') ?? {}) as Record<string, unknown>;
  const asText = (value: unknown) => (typeof value === 'string' ? value : undefined);
  return { main: asText(main), version: asText(version) };
}
