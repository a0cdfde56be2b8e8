/*
 * Guards two costs of the built-in help: what its documents add to the script loaded at the start,
 * and how long a search takes. The first row builds the studio twice, with and without the
 * documents' texts, and compares bytes; the second compares a search with a plain scan.
 */
import { fileURLToPath } from 'node:url';
import { build, type Plugin, type Rolldown } from 'vite';
import { OFFICIAL_DOCS_CATALOG } from '#studio/core-api/help/catalog.ts';
import { searchOfficialDocs } from '#studio/core-api/help/help.ts';
import { DOC_CONTENT_MAP } from '#studio/core-api/help/texts.ts';
import { type BenchRow, fastest } from './row.ts';

const RUNS = 50;
const NOWHERE = '没有哪篇文档写着这句话';

// The search loads its texts on first use, and nothing can be imported once the rows run.
await searchOfficialDocs(NOWHERE);

const withoutDocuments: Plugin = {
  name: 'without-documents',
  enforce: 'pre',
  // Answers before Vite's own handling of `?raw`, thanks to `enforce`. Undefined leaves other
  // modules to the rest of the chain.
  load: (id) => (/\/docs\/.*\.md\?raw$/.test(id) ? 'export default ""' : undefined),
};

/** The studio's entry, and all that it imports without waiting. */
async function startScriptBytes(plugins: Plugin[]): Promise<number> {
  const configFile = fileURLToPath(new URL('../studio/vite.config.ts', import.meta.url));
  const built = await build({ configFile, plugins, logLevel: 'error', build: { write: false, emptyOutDir: false } });
  const chunks = (built as Rolldown.RolldownOutput).output.filter((file) => file.type === 'chunk');
  const atStart = new Set(chunks.filter(({ isEntry }) => isEntry));
  // The set grows while it is walked.
  for (const { imports } of atStart) {
    // `imports` lists static imports only; chunks loaded on demand stay out. Adding a chunk twice
    // changes nothing, so circular imports end too.
    for (const chunk of chunks) if (imports.includes(chunk.fileName)) atStart.add(chunk);
  }
  // Counts bytes, not characters: a Chinese character takes three in UTF-8.
  return [...atStart].reduce((sum, { code }) => sum + Buffer.byteLength(code), 0);
}

export const rows: BenchRow[] = [
  {
    name: 'script before the first paint, against a build without the documents',
    limit: 1.01,
    run: async () => (await startScriptBytes([])) / (await startScriptBytes([withoutDocuments])),
  },
  {
    name: 'a search of the help without hits, against lower-casing and scanning its texts',
    limit: 3,
    run: async () => {
      const texts = OFFICIAL_DOCS_CATALOG.map(({ repoPath }) => DOC_CONTENT_MAP.get(repoPath) ?? '');
      const searching = await fastest(RUNS, () => searchOfficialDocs(NOWHERE));
      // As no text holds the phrase, `some` never stops early and goes through them all.
      return searching / (await fastest(RUNS, () => texts.some((text) => text.toLowerCase().includes(NOWHERE))));
    },
  },
];
