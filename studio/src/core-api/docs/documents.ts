/** Lists, reads, searches and writes the author's scripts and plans. Long texts are read in pieces. */
import { setLruEntry } from '#studio/platform/lru.ts';
import { versionOf } from '#studio/state/files/changeText.ts';
import { keepOriginal } from '#studio/state/files/originals.ts';
import { assertReadableProjectPath } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { knowsContent, noteReading } from '../readings.ts';
import { linesOf, listProjectFiles, type ProjectFile } from '../projectTree.ts';
import { isPdfPath, isWordPath, readAsText } from './documentText.ts';
import { extractSection, parseHeadings } from './headings.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';

const OUTLINE_FILE = 'interactive.md';
const DOCUMENT_NAME = /\.(?:md|markdown|txt|text|docx?|pdf)$/i;
const SKIPPED_FOLDERS = ['node_modules', 'build', 'dist', 'out'];
const MAX_FOLDER_DEPTH = 6;

const MAX_DIRECT_READ_CHARS = 15_000;
const CUT_READ_CHARS = 12_000;
const MISSED_SECTION_CHARS = 4000;
export const DEFAULT_RANGE_LINES = 150;
export const MAX_RANGE_LINES = 300;

// Listing

async function findDocuments({ fs }: StudioExecutionContext): Promise<ProjectFile[]> {
  const files = await listProjectFiles(
    fs,
    '',
    ({ name, depth }) => depth <= MAX_FOLDER_DEPTH && !SKIPPED_FOLDERS.includes(name.toLowerCase()),
  );
  // No operation accepts a path with two dots in a row.
  const documents = files.filter(({ name, path }) => DOCUMENT_NAME.test(name) && !path.includes('..'));
  return documents.toSorted((a, b) => Number(b.path === OUTLINE_FILE) - Number(a.path === OUTLINE_FILE));
}

/** Reads a document's text. Null when it has none or is damaged: one bad file must not end a listing or search. */
const readIfPossible = async (path: string, { fs }: StudioExecutionContext) =>
  isPdfPath(path) ? null : readAsText(path, fs).catch(() => null);

/** Cached text lengths by file version, since typing after an "@" lists the documents. */
const knownLengths = new Map<string, number>();
const MAX_KNOWN_LENGTHS = 5000;

export async function listDocuments(context: StudioExecutionContext) {
  const entries = [];
  for (const { name, path, size, mtimeMs } of await findDocuments(context)) {
    const version = `${context.projectRoot}/${path}:${size}:${mtimeMs}`;
    let wordCount = knownLengths.get(version);
    if (wordCount === undefined) {
      context.signal?.throwIfAborted();
      wordCount = (await readIfPossible(path, context))?.length ?? 0;
      setLruEntry(knownLengths, version, wordCount, MAX_KNOWN_LENGTHS);
    }
    const title = path === OUTLINE_FILE ? `${name} (剧本大纲总纲)` : name;
    entries.push({ path, title, wordCount, isDocx: isWordPath(path) });
  }
  return entries;
}

// Reading

async function readWhole(rawPath: string, context: StudioExecutionContext) {
  const path = assertReadableProjectPath(rawPath);
  const text = isPdfPath(path) ? await describePdf(path, context) : await readAsText(path, context.fs);
  if (text === null) {
    const kind = isPdfPath(path) ? ' PDF ' : isWordPath(path) ? ' Word ' : '剧本';
    throw new StudioApiError('DOC_NOT_FOUND', `未找到指定的${kind}文档: ${path}`);
  }
  noteReading(path, text, context);
  const lines = linesOf(text);
  const headings = isPdfPath(path) ? [] : parseHeadings(text);
  return { path, text, lines, headings, totals: { totalWordCount: text.length, totalLines: lines.length } };
}

async function describePdf(path: string, { fs }: StudioExecutionContext): Promise<string | null> {
  if ((await fs.readTree(path))?.isDir !== false) return null;
  return [
    `【PDF 文档】${fileNameOf(path)}`,
    `- 相对路径：${path}`,
    '- 当前不会把 PDF 当纯文本解析（避免把二进制乱码注入对话）。',
    '- 可用路径引用该文件；若需要正文，请先转为 Markdown / Word / 纯文本后再 @docs 引入。',
  ].join('\n');
}

export async function readDocument(
  rawPath: string,
  sectionHeading: string | undefined,
  context: StudioExecutionContext,
) {
  const { path, text, headings, totals } = await readWhole(rawPath, context);
  const whole = {
    path,
    content: text,
    headings: headings.map(({ title }) => title),
    isDocx: isWordPath(path),
    ...totals,
  };
  if (sectionHeading && !isPdfPath(path)) {
    const section = extractSection(text, sectionHeading);
    if (section !== null) return { ...whole, content: section };
    const hint = `文档里没有标题「${sectionHeading}」，这里是文档的开头；已有的标题见 headings`;
    return { ...whole, content: text.slice(0, MISSED_SECTION_CHARS), hint };
  }
  if (text.length <= MAX_DIRECT_READ_CHARS) return whole;

  const content = text.slice(0, CUT_READ_CHARS);
  const shown = linesOf(content).length;
  const hint =
    `文档篇幅超长（全文共 ${totals.totalLines} 行，${totals.totalWordCount} 字）。上方已展示前 12,000 字符。` +
    '若需检索特定情节或角色，请调用 docs_searchScript；若需继续阅读后续章节，' +
    `请调用 docs_readDocumentRange(path, startLine: ${shown + 1}, endLine: ${shown + DEFAULT_RANGE_LINES})。`;
  return { ...whole, content, isTruncated: true, hint };
}

const numbered = (lines: readonly string[], first: number, last: number): string =>
  lines
    .slice(first - 1, last)
    .map((line, offset) => `[${first + offset}] ${line}`)
    .join('\n');

const wholeNumber = (value: number, least: number) => Math.max(least, Math.floor(value));

interface LineRange {
  path: string;
  startLine: number;
  endLine?: number;
  maxLines: number;
}

/** Reads numbered lines. `maxLines` limits the range only if no end line is given. */
export async function readDocumentRange(range: LineRange, context: StudioExecutionContext) {
  const { path, lines, totals } = await readWhole(range.path, context);
  const startLine = wholeNumber(range.startLine, 1);
  const pageEnd = startLine + Math.min(wholeNumber(range.maxLines, 0), MAX_RANGE_LINES) - 1;
  const endLine = Math.min(wholeNumber(range.endLine ?? 0, 0) || pageEnd, lines.length);
  const content = numbered(lines, startLine, endLine);
  return { path, startLine, endLine, ...totals, content, hasMore: endLine < lines.length };
}

export async function extractOutline(rawPath: string, context: StudioExecutionContext) {
  const { path, headings, totals } = await readWhole(rawPath, context);
  return { path, headings, ...totals };
}

interface ScriptSearch {
  keyword: string;
  path?: string;
  maxResults: number;
  contextLines: number;
}

export async function searchScript(search: ScriptSearch, context: StudioExecutionContext) {
  const query = search.keyword.trim();
  const matches = [];
  for await (const match of query ? findLines(query.toLowerCase(), search, context) : []) {
    matches.push(match);
    if (matches.length >= search.maxResults) break;
  }
  return { query: query || search.keyword, totalMatches: matches.length, matches };
}

async function* findLines(needle: string, search: ScriptSearch, context: StudioExecutionContext) {
  const around = wholeNumber(search.contextLines, 0);
  const documents = search.path ? [{ path: assertReadableProjectPath(search.path) }] : await findDocuments(context);
  for (const { path } of documents) {
    const lines = linesOf((await readIfPossible(path, context)) ?? '');
    for (const [index, text] of lines.entries()) {
      if (!text.toLowerCase().includes(needle)) continue;
      const line = index + 1;
      const [startLine, endLine] = [Math.max(1, line - around), Math.min(lines.length, line + around)];
      yield {
        path,
        line,
        snippet: text.trim(),
        contextSnippet: numbered(lines, startLine, endLine),
        startLine,
        endLine,
      };
    }
  }
}

// Writing

/** Writes a document. The old text is kept, since undo doesn't cover files and models tend to drop parts of a text. */
export async function updateDocument(rawPath: string, content: string, context: StudioExecutionContext) {
  const { fs, projectRoot } = context;
  const path = assertReadableProjectPath(rawPath);
  if (isWordPath(path))
    throw new StudioApiError('UNSUPPORTED_OPERATION', '直接写入 .docx 文件不受支持，请写入 .md 格式');
  if (!/\.(?:md|markdown)$/i.test(path)) throw new StudioApiError('UNSUPPORTED_OPERATION', '仅允许写入 Markdown 文档');
  if (!path.startsWith('docs/')) {
    throw new StudioApiError('PATH_NOT_WRITABLE', `剧本文档仅允许写入 docs/ 下，拒绝: ${path}`);
  }
  const before = await readAsText(path, fs);
  knowsContent(path, before, context);
  const previousVersion = before && before !== content ? await keepOriginal(projectRoot, path, before) : undefined;
  await fs.writeTextFile(path, content, versionOf(before));
  noteReading(path, content, context);
  return { success: true, path, ...(previousVersion && { previousVersion }) };
}
