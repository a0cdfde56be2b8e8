import { errorText } from '#studio/platform/errorText.ts';
import { decodeText } from '#studio/state/files/decodeText.ts';
import { isMediaFilePath } from '#studio/state/files/projectPaths.ts';
import type { StudioFsBridge } from '#studio/state/operations/executionContext.ts';
import { StudioApiError } from '#studio/state/operations/studioApi.ts';
import { parseDocxToMarkdown } from './word.ts';

export const isWordPath = (path: string): boolean => /\.docx?$/i.test(path);
export const isPdfPath = (path: string): boolean => /\.pdf$/i.test(path);

/** Reads a project file as text, a Word document as markdown. Null when there is no such file. */
export async function readAsText(path: string, fs: StudioFsBridge): Promise<string | null> {
  if (isMediaFilePath(path)) {
    throw new StudioApiError('UNSUPPORTED_OPERATION', `媒体文件与压缩包不能按文本读取: ${path}`);
  }
  if (!isWordPath(path)) return readPlainText(path, fs);
  const bytes = await fs.readBinaryFileIfExists?.(path);
  try {
    return bytes ? parseDocxToMarkdown(bytes) : null;
  } catch (error) {
    throw new StudioApiError('DOCX_PARSE_FAILED', `解析 Word 文档失败: ${errorText(error)}`);
  }
}

/** Reads a text file. Replacement characters suggest that it isn't UTF-8, so the encoding is guessed from its bytes. */
async function readPlainText(path: string, fs: StudioFsBridge): Promise<string | null> {
  const text = await fs.readTextFileIfExists(path);
  const bytes = text?.includes('\uFFFD') ? await fs.readBinaryFileIfExists?.(path) : null;
  // Removes the byte-order mark, or a heading in the first line might not be found.
  return (bytes ? decodeText(bytes).content : text)?.replace(/^\ufeff/, '') ?? null;
}
