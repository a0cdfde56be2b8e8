// What a build says of itself: the sources it was made from, and which file holds which official extension.
import { fileURLToPath } from 'node:url';
import { computePlayerSourceHash } from './sourceHash.js';

const checkoutRoot = fileURLToPath(new URL('../..', import.meta.url));
const OFFICIAL = /\/player\/src\/official\/([a-z0-9-]+)\/index\.ts$/;

export const officialFolderOf = (moduleId) => OFFICIAL.exec(moduleId?.replaceAll('\\', '/') ?? '')?.[1];

/** @returns {import('vite').Plugin} */
export function buildManifests() {
  let sourceHash = '';
  return {
    name: 'player-build-manifests',
    apply: 'build',
    buildStart() {
      sourceHash = computePlayerSourceHash(checkoutRoot);
    },
    generateBundle(_options, bundle) {
      const chunks = Object.values(bundle).filter(({ type }) => type === 'chunk');
      const official = new Map();
      for (const chunk of chunks) {
        const folder = officialFolderOf(chunk.facadeModuleId);
        if (folder) official.set(chunk.fileName, folder);
      }
      // Exports leave out the extensions that a work does not use: nothing else may need them.
      for (const { fileName, imports } of chunks) {
        const needed = imports.find((name) => official.has(name));
        if (needed) this.error(`${fileName} must not import the official extension chunk ${needed}`);
      }
      const entries = [...official].map(([file, folder]) => [folder, { file, imports: bundle[file].imports }]);
      const emit = (fileName, value) =>
        this.emitFile({ type: 'asset', fileName, source: JSON.stringify(value, null, 2) });
      emit('official-extensions.chunks.json', Object.fromEntries(entries));
      emit('player-build-manifest.json', { sourceHash, builtAt: new Date().toISOString() });
    },
  };
}
