// How the modules of an extension's folder are named and found. Paths are relative to that folder.

/** Tried in this order for a module among the extension's packages. */
export const SUFFIXES = ['', '.ts', '.js', '.mjs', '.cjs', '/index.ts', '/index.js'] as const;

/** Tried in this order for the extension's own modules. */
export const suffixes = ['', '.ts', '.js', '.vue', '/index.ts', '/index.js'] as const;

export const dirname = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/')));

export const isRelativeImport = (specifier: string): boolean => /^\.\.?(?:\/|$)/.test(specifier);

/** Splits a bare import such as "@scope/pkg/sub/file". */
export function packageNameOf(spec: string): { name: string; subpath: string } {
  const parts = spec.split('/');
  const nameLength = spec.startsWith('@') ? 2 : 1;
  return { name: parts.slice(0, nameLength).join('/'), subpath: parts.slice(nameLength).join('/') };
}

export const isDependencyPath = (path: string): boolean => /^(node_modules|vendor)\//.test(path);

const FNV_OFFSET = 2_166_136_261;
const FNV_PRIME = 16_777_619;

/** The attribute that scopes a component's styles. */
export function scopeId(identity: string): string {
  let hash = FNV_OFFSET;
  for (let index = 0; index < identity.length; index += 1) {
    hash = Math.imul(hash ^ identity.charCodeAt(index), FNV_PRIME);
  }
  return `data-v-ext-${(hash >>> 0).toString(16)}`;
}
