// The player is built with all official extensions; a website keeps those that its work uses, and loads them early.
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { WebShellOptions } from '../../bridge/records.ts';
import { pathExists, readJsonRecord } from '../../project/projectFs.ts';

const OFFICIAL_EXTENSION_CHUNKS_MANIFEST = 'official-extensions.chunks.json';

interface Chunk {
  file: string;
  imports?: string[];
}

export async function pruneOfficialExtensionChunks(
  folder: string,
  { keepDirs = [], entryDirs = [] }: Partial<WebShellOptions>,
): Promise<{ removedFiles: string[]; bundledDirs: string[] }> {
  const manifestPath = join(folder, OFFICIAL_EXTENSION_CHUNKS_MANIFEST);
  const manifest = (await readJsonRecord(manifestPath)) as Record<string, Chunk | null> | null;
  if (!manifest) return { removedFiles: [], bundledDirs: [] };

  const kept: Record<string, Chunk> = {};
  const removedFiles: string[] = [];
  for (const [name, chunk] of Object.entries(manifest)) {
    if (typeof chunk?.file !== 'string' || !chunk.file) continue;
    if (keepDirs.includes(name)) kept[name] = chunk;
    else if (await pathExists(join(folder, chunk.file))) removedFiles.push(chunk.file);
  }
  for (const file of removedFiles) await rm(join(folder, file));
  await writeFile(manifestPath, `${JSON.stringify(kept, null, 2)}\n`);

  const bundledDirs = Object.keys(kept);
  const isEntry = (name: string) => Number(entryDirs.includes(name));
  const inOrder = bundledDirs.toSorted().toSorted((a, b) => isEntry(b) - isEntry(a));
  const page = join(folder, 'index.html');
  const files = inOrder.map((name) => kept[name]!.file);
  await writeFile(page, injectModulePreloads(await readFile(page, 'utf8'), files));
  return { removedFiles, bundledDirs };
}

function injectModulePreloads(page: string, files: string[]): string {
  const missing = files.filter((file) => !page.includes(`href="./${file}"`));
  if (missing.length === 0) return page;
  const links = missing.map((file) => `<link rel="modulepreload" href="./${file}">`).join('\n    ');
  const places: [RegExp, (found: string) => string][] = [
    [/<script\b[^>]*\btype=["']module["']/i, (script) => `${links}\n    ${script}`],
    [/<script\b/i, (script) => `${links}\n    ${script}`],
    [/<\/head>/, (end) => `    ${links}\n  ${end}`],
    [/<\/body>/, (end) => `    ${links}\n  ${end}`],
    [/<html\b[^>]*>/i, (start) => `${start}\n    ${links}`],
  ];
  const place = places.find(([pattern]) => pattern.test(page));
  return place ? page.replace(...place) : page;
}
