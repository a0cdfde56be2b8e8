/*
 * Checks the help documents against one another, the catalog, the repository's files and the
 * places of the studio. Each text is parsed once, on loading, into its titles, anchors, links and
 * named paths, which the tests on links and titles then look up. Offenders are gathered into a
 * list, so that a failure names them all at once.
 */
import { existsSync } from 'node:fs';
import { posix } from 'node:path';
import { fileURLToPath } from 'node:url';
import { marked } from 'marked';
import { expect, test } from 'vitest';
import { slugOf } from '#studio/components/markdown/markdown.ts';
import { OFFICIAL_DOCS_CATALOG } from '#studio/core-api/help/catalog.ts';
import { DOC_CONTENT_MAP } from '#studio/core-api/help/texts.ts';
import { resolveStudioLocation } from '#studio/state/view/places.ts';

/**
 * Ends in a slash, so a repository path can be appended as it is.
 */
const ROOT = fileURLToPath(new URL('../..', import.meta.url));
/** Text in code type that begins with one of the repository's own folders. */
const REPOSITORY_PATH = /^(?:bench|docs|e2e|player|samples|scripts|shared|studio|tools)\//;

const documents = new Map([...DOC_CONTENT_MAP].map(([path, text]) => [path, read(text)]));

function read(text: string) {
  const found = { titles: 0, anchors: [] as string[], links: [] as string[], paths: [] as string[] };
  void marked.walkTokens(marked.lexer(text), (token) => {
    if (token.type === 'heading') found.anchors.push(slugOf(token.text));
    if (token.type === 'heading' && token.depth === 1) found.titles++;
    // Links with a scheme, such as "https:", are left out. The rest are decoded, since "%20" in a
    // link stands for a space in the file's name.
    if (token.type === 'link' && !/^\w+:/.test(token.href)) found.links.push(decodeURI(token.href));
    if (token.type === 'codespan' && REPOSITORY_PATH.test(token.text)) found.paths.push(token.text);
  });
  return found;
}

/**
 * Resolves a link from the folder of its document: "../c.md#d" in "docs/a/b.md" leads to
 * "docs/c.md" and needs the anchor "d" there. "#d" alone means the same document. Anchors are
 * known only for documents of the map, so a link with an anchor to another file counts as broken.
 */
function arrives(link: string, from: string): boolean {
  const [file, anchor] = link.split('#');
  const path = file ? posix.join(posix.dirname(from), file) : from;
  return anchor ? documents.get(path)?.anchors.includes(anchor) === true : existsSync(ROOT + path);
}

test('every entry of the catalog has its text', () => {
  expect(OFFICIAL_DOCS_CATALOG.filter(({ repoPath }) => !DOC_CONTENT_MAP.get(repoPath))).toEqual([]);
});

test('links, anchors and named paths of the documents lead somewhere', () => {
  const broken = [...documents].flatMap(([from, { links, paths }]) =>
    [...links.filter((link) => !arrives(link, from)), ...paths.filter((path) => !existsSync(ROOT + path))].map(
      (target) => `${from}: ${target}`,
    ),
  );
  expect(broken).toEqual([]);
});

test('a document has one title, or asking for a word of it would give that line alone', () => {
  expect([...documents].filter(([, { titles }]) => titles !== 1).map(([path]) => path)).toEqual([]);
});

test('the way on each card of the product map begins at a place that the agent can open', () => {
  // The part before the first card is dropped; each card then begins with its title.
  const cards = DOC_CONTENT_MAP.get('docs/studio-product-map.md')!.split('\n### ').slice(1);
  // Takes the first bold text on the line of the way: "- 路径：**A** → **B**" gives "A".
  const unreachable = cards.filter(
    (card) => !resolveStudioLocation(/^- 路径：.*?\*\*(.+?)\*\*/m.exec(card)?.[1] ?? ''),
  );
  // The agent's own panel and a menu of the top bar are no places.
  expect(unreachable.map((card) => card.split('\n')[0])).toEqual(['AI 助手', '导出 ploq']);
});
