/** Reads the project's source and text files, and writes those of extensions under development. */
import { PLOQ_RUNTIME_EXTENSIONS_PATH } from '#schema';
import type { TreeNode } from '#studio/platform/desktopBridge.ts';
import { suffixOf } from '#studio/state/files/assetFiles.ts';
import { versionOf } from '#studio/state/files/changeText.ts';
import { keepOriginal, moveToOriginals } from '#studio/state/files/originals.ts';
import { assertAgentWritablePath, assertReadableProjectPath } from '#studio/state/files/projectPaths.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { readAsText } from '../docs/documentText.ts';
import { knowsContent, noteReading } from '../readings.ts';
import { childPath, linesOf, listProjectFiles, type ProjectFile } from '../projectTree.ts';
import { changeSources, ensureTaskCodeCheckpoint, sourcesOfTask } from './checkpoints.ts';

// prettier-ignore
const TEXT_CODE_EXTS = new Set([
  '.ts', '.tsx', '.vue', '.js', '.jsx', '.json', '.css', '.scss', '.less', '.md', '.html', '.yml', '.yaml', '.txt', '.sh', '.sql',
]);
const DEFAULT_DEPTH = 5;

export type CodeTreeNode = { name: string; relativePath: string } & (
  | { isDirectory: true; children: CodeTreeNode[] }
  | { isDirectory: false; ext: string }
);

/** Lists folders and files as a tree. Folders beyond `maxDepth` are listed without content. */
export async function listTree(
  subDir: string,
  { fs }: StudioExecutionContext,
  { maxDepth = DEFAULT_DEPTH, includeMedia = false } = {},
): Promise<CodeTreeNode[]> {
  const list = (folder: TreeNode | null, path: string, depth: number): CodeTreeNode[] => {
    if (!folder?.isDir || depth > maxDepth) return [];
    return folder.children.flatMap((node): CodeTreeNode[] => {
      const names = { name: node.name, relativePath: childPath(path, node.name) };
      if (node.isDir) return [{ ...names, isDirectory: true, children: list(node, names.relativePath, depth + 1) }];
      const ext = suffixOf(node.name);
      return includeMedia || TEXT_CODE_EXTS.has(ext) ? [{ ...names, isDirectory: false, ext }] : [];
    });
  };
  const start = assertReadableProjectPath(subDir);
  return list(await fs.readTree(start), start, 0);
}

export async function listCodeFiles(
  subDir: string,
  { fs }: StudioExecutionContext,
  maxDepth = DEFAULT_DEPTH,
): Promise<ProjectFile[]> {
  const files = await listProjectFiles(fs, assertReadableProjectPath(subDir), ({ depth }) => depth <= maxDepth);
  return files.filter(({ name }) => TEXT_CODE_EXTS.has(suffixOf(name)));
}

/** Reads a text file from `startLine` on, counted from 1. */
export async function readTextFile(rawPath: string, context: StudioExecutionContext, startLine = 1) {
  const relativePath = assertReadableProjectPath(rawPath);
  const text = await readAsText(relativePath, context.fs);
  if (text === null) throw new StudioApiError('FILE_NOT_FOUND', `未找到文件: ${relativePath}`);
  noteReading(relativePath, text, context);
  const lines = linesOf(text);
  const content = startLine > 1 ? lines.slice(startLine - 1).join('\n') : text;
  return { relativePath, content, linesCount: lines.length };
}

async function changeFile<Result>(
  rawPath: string,
  context: StudioExecutionContext,
  change: (path: string) => Promise<Result>,
): Promise<Result> {
  const path = assertAgentWritablePath(rawPath);
  await ensureTaskCodeCheckpoint(path, context);
  return changeSources(context, () => change(path));
}

/** Whether the task has a checkpoint of the sources. Without one, a copy of each overwritten file is kept. */
const isGuarded = ({ caller: { taskId } }: StudioExecutionContext): boolean =>
  Boolean(taskId && sourcesOfTask(taskId)?.codeCheckpoint);

export const writeTextFile = (rawPath: string, content: string, context: StudioExecutionContext) =>
  changeFile(rawPath, context, async (relativePath) => {
    const { fs, projectRoot } = context;
    const before = await readAsText(relativePath, fs);
    const isKept = knowsContent(relativePath, before, context) && isGuarded(context);
    const mustKeep = !isKept && before && before !== content;
    const previousVersion = mustKeep ? await keepOriginal(projectRoot, relativePath, before) : undefined;
    await fs.writeTextFile(relativePath, content, versionOf(before));
    noteReading(relativePath, content, context);
    if ((await fs.readTextFileIfExists(relativePath)) !== content) {
      throw new StudioApiError(
        'WRITE_VERIFY_FAILED',
        `写入 ${relativePath} 后读回不一致（返回成功但未真正落盘或被并发覆盖）；请重试或改用 exec 直接生成`,
      );
    }
    const bytesWritten = new TextEncoder().encode(content).length;
    return { success: true, relativePath, bytesWritten, ...(previousVersion && { previousVersion }) };
  });

/** Moves a file or folder to the work's originals instead of deleting it, since checkpoints contain no media. */
export const deletePath = (rawPath: string, context: StudioExecutionContext) =>
  changeFile(rawPath, context, async (relativePath) => {
    const previousVersion = await moveToOriginals(context.projectRoot, relativePath);
    if (!previousVersion) await context.fs.deletePath(relativePath);
    return { success: true, relativePath, ...(previousVersion && { previousVersion }) };
  });

const MAX_SNIPPET_CHARS = 200;

/** Gives a line of code: whole, or only the part around the match if the line is very long, as in compiled code. */
function snippetAround(line: string, place: number): string {
  if (line.length <= MAX_SNIPPET_CHARS) return line.trim();
  const start = Math.max(0, place - MAX_SNIPPET_CHARS / 4);
  const end = start + MAX_SNIPPET_CHARS;
  return `${start > 0 ? '…' : ''}${line.slice(start, end).trim()}${end < line.length ? '…' : ''}`;
}

/** Finds the lines that contain a text, ignoring case. The record of compiled extensions isn't searched. */
export async function searchCode(
  keyword: string,
  subDir: string,
  context: StudioExecutionContext,
  { maxResults = 20, fileExtensions }: { maxResults?: number; fileExtensions?: readonly string[] } = {},
) {
  const matches: { relativePath: string; line: number; snippet: string }[] = [];
  if (!keyword.trim()) return matches;
  const needle = keyword.toLowerCase();
  const endings = fileExtensions?.map((ending) => (ending.startsWith('.') ? ending : `.${ending}`));
  for (const { path } of await listCodeFiles(subDir, context)) {
    // A name with two dots in a row is listed, but can't be read.
    if (path.includes('..') || path === PLOQ_RUNTIME_EXTENSIONS_PATH) continue;
    if (endings && !endings.includes(suffixOf(path))) continue;
    for (const [index, text] of linesOf((await context.fs.readTextFileIfExists(path)) ?? '').entries()) {
      const place = text.toLowerCase().indexOf(needle);
      if (place >= 0) matches.push({ relativePath: path, line: index + 1, snippet: snippetAround(text, place) });
      if (matches.length >= maxResults) return matches;
    }
  }
  return matches;
}
