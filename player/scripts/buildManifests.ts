// Adds two manifests to a build: the hash of its sources, and which file holds which official extension.
import { fileURLToPath } from 'node:url';
import type { Plugin } from 'vite';
import { computePlayerSourceHash } from './sourceHash.js';

const checkoutRoot = fileURLToPath(new URL('../..', import.meta.url));
const OFFICIAL = /\/player\/src\/official\/([a-z0-9-]+)\/index\.ts$/;

export const officialFolderOf = (moduleId: string | null): string | undefined =>
  OFFICIAL.exec(moduleId?.replaceAll('\\', '/') ?? '')?.[1];

export function buildManifests(): Plugin {
  let sourceHash = '';
  return {
    name: 'player-build-manifests',
    apply: 'build',
    buildStart() {
      // The sources are hashed first: if they change while the build runs, the build counts as outdated.
      sourceHash = computePlayerSourceHash(checkoutRoot);
    },
    generateBundle(_options, bundle) {
      const chunks = Object.values(bundle).filter((file) => file.type === 'chunk');
      const official = chunks.filter(({ facadeModuleId }) => officialFolderOf(facadeModuleId));
      // An export leaves out the extensions that its work doesn't use, so no other file may import them statically.
      for (const { fileName, imports } of chunks) {
        const needed = official.find((chunk) => imports.includes(chunk.fileName));
        if (needed) this.error(`${fileName} must not import the official extension chunk ${needed.fileName}`);
      }
      const files = official.map(({ facadeModuleId, fileName: file, imports }) => [
        officialFolderOf(facadeModuleId),
        { file, imports },
      ]);
      const emit = (fileName: string, value: unknown) =>
        this.emitFile({ type: 'asset', fileName, source: JSON.stringify(value, null, 2) });
      emit('official-extensions.chunks.json', Object.fromEntries(files));
      emit('player-build-manifest.json', { sourceHash, builtAt: new Date().toISOString() });
    },
  };
}
