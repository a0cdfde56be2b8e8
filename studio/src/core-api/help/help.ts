import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { assertReadableProjectPath } from '#studio/state/files/projectPaths.ts';
import { readAsText } from '../docs/documentText.ts';
import { readMarkdownHeading } from '../docs/headings.ts';
import { linesOf } from '../projectTree.ts';
import { DESIGN_GUIDE, type DocCategory, OFFICIAL_DOCS_CATALOG, type OfficialDoc } from './catalog.ts';

export const DOC_IDS = OFFICIAL_DOCS_CATALOG.map(({ docId }) => docId).join(', ');

let loadedTexts: ReadonlyMap<string, string> | undefined;
const loadTexts = async () => (loadedTexts ??= (await import('./texts.ts')).DOC_CONTENT_MAP);

export const listOfficialDocs = (wanted: DocCategory | 'all'): OfficialDoc[] =>
  OFFICIAL_DOCS_CATALOG.filter(({ category }) => wanted === 'all' || category === wanted);

export type DocHit = Omit<OfficialDoc, 'keywords' | 'repoPath'> & { snippet?: string };

const briefOf = ({ docId, title, category, summary }: OfficialDoc): DocHit => ({ docId, title, category, summary });

/** Searches the documents. Matches in the catalog come before those in a text. */
export async function searchOfficialDocs(keyword: string): Promise<DocHit[]> {
  const needle = keyword.trim().toLowerCase();
  if (!needle) return OFFICIAL_DOCS_CATALOG.map(briefOf);
  const hasNeedle = (text: string) => text.toLowerCase().includes(needle);
  const listed = OFFICIAL_DOCS_CATALOG.filter(({ title, summary, keywords }) =>
    [title, summary, ...keywords].some(hasNeedle),
  );
  const texts = await loadTexts();
  const inText = OFFICIAL_DOCS_CATALOG.filter((doc) => !listed.includes(doc)).flatMap((doc) => {
    const text = texts.get(doc.repoPath) ?? '';
    // Only texts with a match are split into lines, since typing a mention runs many searches.
    const line = hasNeedle(text) && linesOf(text).find(hasNeedle);
    return line ? [{ ...briefOf(doc), snippet: line.trim() }] : [];
  });
  return [...listed.map(briefOf), ...inText];
}

/** Reads a document by id, path, end of path or the guide's address. Any other name is a file of the project. */
export async function readOfficialDoc(
  name: string,
  sectionHeading: string | undefined,
  { fs }: StudioExecutionContext,
) {
  const listed = OFFICIAL_DOCS_CATALOG.find(({ docId, repoPath }) => docId === name || repoPath.endsWith(name));
  const path = name === DESIGN_GUIDE.address ? DESIGN_GUIDE.repoPath : name;
  const { docId, title, repoPath } = listed ?? { docId: path, title: path, repoPath: path };
  const text = (await loadTexts()).get(repoPath) ?? (await readAsText(assertReadableProjectPath(repoPath), fs));
  if (!text) throw new StudioApiError('DOC_NOT_FOUND', `未找到官方文档: ${name}。可用 docId 清单: ${DOC_IDS}`);
  return { docId, title, repoPath, content: sectionHeading ? extractSection(text, sectionHeading) : text };
}

/** Gives the section with this title, or else the first whose title contains it. Without a match, the whole text. */
export function extractSection(markdown: string, wanted: string): string {
  const needle = wanted.trim().toLowerCase();
  const lines = linesOf(markdown);
  let isFenced = false;
  const headings = lines.flatMap((line, index) => {
    // Skips code, whose comments look like headings.
    if (/^\s*(?:```|~~~)/.test(line)) isFenced = !isFenced;
    const heading = isFenced ? null : readMarkdownHeading(line);
    return heading ? [{ index, level: heading.level, title: heading.title.toLowerCase() }] : [];
  });
  const start = headings.find(({ title }) => title === needle) ?? headings.find(({ title }) => title.includes(needle));
  if (!start) return markdown;
  const end = headings.find(({ index, level }) => index > start.index && level <= start.level);
  return lines.slice(start.index, end?.index).join('\n');
}
