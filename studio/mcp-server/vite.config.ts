import { fileURLToPath } from 'node:url';
import { defineConfig } from 'vite';
import workspace from '../../package.json' with { type: 'json' };

export default defineConfig({
  root: fileURLToPath(new URL('.', import.meta.url)),
  build: {
    ssr: 'main.ts',
    outDir: '../../dist/mcp',
    emptyOutDir: true,
    target: 'node20',
    rolldownOptions: { output: { entryFileNames: 'vantoro-mcp.mjs' } },
  },
  define: { STUDIO_VERSION: JSON.stringify(workspace.version) },
  // Bundles all packages, so that the script is a single file.
  ssr: { noExternal: true },
});
