/** Checks paths inside the open project, which may come from the AI agent, outside clients or extensions. */
import { logicalAssetPath } from '#schema';
import { StudioApiError } from '../operations/studioApi.ts';

/** The only project folders that the agent's code tools may write into. */
const AGENT_WRITABLE_ROOTS: readonly string[] = ['extensions-dev'];
/** Top-level folders that the file tools may not read or write. */
const PROTECTED_PATH_PREFIXES: readonly string[] = ['.hv', '.git', 'node_modules'];
/** Folders at any depth that the agent's code tools may not write into. */
const WRITABLE_NESTED_BANS: readonly string[] = ['node_modules', 'dist', 'build', 'out'];
/** The studio's temporary files. Tools may not use such names, since changes to these files need no consent. */
const UNFINISHED_WRITE_NAME = /\.tmp-\d/;
// prettier-ignore
const MEDIA_FILE_EXTS: readonly string[] = [
  '.mp4', '.webm', '.mov', '.m4v', '.avi', '.mkv',
  '.png', '.jpg', '.jpeg', '.gif', '.webp', '.bmp', '.avif', '.ico',
  '.mp3', '.wav', '.aac', '.m4a', '.flac', '.ogg', '.opus',
  '.zip', '.ploq',
];

/** The path with forward slashes and without empty and "." parts; empty for the project itself. */
export function sanitizeRelativePath(raw: unknown): string {
  if (typeof raw !== 'string' || raw.includes('\0')) throw new StudioApiError('INVALID_PATH', '非法文件路径');
  const refuse = (problem: string) => new StudioApiError('INVALID_PATH', `${problem}: ${raw}`);
  const path = raw.replaceAll('\\', '/').replace(/^\/+/, '');
  if (path.includes('..')) throw refuse("非法文件路径 (禁止包含 '..')");
  if (/^[A-Za-z]:/.test(path)) throw refuse('非法文件路径 (禁止绝对路径)');
  const parts = path.split('/').filter((part) => part !== '' && part !== '.');
  if (parts.some((part) => part.startsWith('.'))) throw refuse('禁止访问点前缀路径');
  return parts.join('/');
}

/** Whether a path from one of the work's files stays in the project. The file may come from a stranger's template. */
export const staysInProject = (path: string): boolean =>
  !/^(?:[\\/]|[a-z][a-z\d+.-]*:)/i.test(path) && !path.split(/[\\/]/).includes('..');

export function joinProjectRelativePath(projectRoot: string, relativePath?: string): string {
  const root = projectRoot.replaceAll('\\', '/').replace(/\/+$/, '');
  const path = relativePath ? sanitizeRelativePath(relativePath) : '';
  if (!root) throw new StudioApiError('INVALID_PATH', '工程根目录无效');
  return path ? `${root}/${path}` : root;
}

export function isProtectedPath(path: string): boolean {
  const [first = ''] = path.replaceAll('\\', '/').split('/');
  return PROTECTED_PATH_PREFIXES.includes(first.toLowerCase());
}

export function isMediaFilePath(path: string): boolean {
  const dot = path.lastIndexOf('.');
  return dot >= 0 && MEDIA_FILE_EXTS.includes(path.slice(dot).toLowerCase());
}

export function isUnderAgentWritableRoot(path: string): boolean {
  return AGENT_WRITABLE_ROOTS.some((root) => path === root || path.startsWith(`${root}/`));
}

export function assertReadableProjectPath(raw: unknown): string {
  const path = sanitizeRelativePath(raw);
  if (isProtectedPath(path)) throw new StudioApiError('INVALID_PATH', `禁止访问保护目录: ${path}`);
  return path;
}

/** Checks a media reference. Builds include the file, so protected files are refused. */
export function assertMediaReference(raw: string): string {
  const reference = raw.trim();
  const path = assertReadableProjectPath(logicalAssetPath(reference));
  return /^https?:\/\//i.test(reference) ? reference : path;
}

export function assertAgentWritablePath(raw: unknown): string {
  const path = assertReadableProjectPath(raw);
  if (!path) throw new StudioApiError('INVALID_PATH', '写入路径不能为空');
  if (!isUnderAgentWritableRoot(path)) {
    const roots = AGENT_WRITABLE_ROOTS.join('、');
    throw new StudioApiError('PATH_NOT_WRITABLE', `仅允许写入 ${roots}/ 下的源码文件，拒绝: ${path}`);
  }
  if (isMediaFilePath(path)) {
    throw new StudioApiError('UNSUPPORTED_OPERATION', `禁止通过代码工具写入媒体文件: ${path}`);
  }
  if (path.split('/').some((part) => WRITABLE_NESTED_BANS.includes(part.toLowerCase()))) {
    throw new StudioApiError('PATH_NOT_WRITABLE', `禁止写入构建产物或依赖目录: ${path}`);
  }
  if (UNFINISHED_WRITE_NAME.test(path)) {
    throw new StudioApiError('PATH_NOT_WRITABLE', `文件名与临时文件相同，请换一个名称: ${path}`);
  }
  return path;
}

/** Returns a path with the system's own separators. */
export function normalizeNativePath(path: string | null | undefined): string {
  if (!path) return '';
  const isWindows =
    /^[A-Za-z]:[\\/]/.test(path) ||
    path.includes('\\') ||
    (globalThis.navigator?.platform ?? '').toUpperCase().includes('WIN');
  if (!isWindows) return path.replace(/\/+/g, '/');
  // Keeps the two backslashes before a network share.
  return path.replace(/(?!^)[\\/]+/g, '\\').replace(/^\//, '\\');
}

/** Makes a path relative to the project. Paths outside the project stay absolute. */
export function toPosixRelative(absolutePath: string, projectRoot: string): string {
  const path = absolutePath.replaceAll('\\', '/');
  const root = projectRoot.replaceAll('\\', '/').replace(/\/+$/, '');
  if (path === root) return '';
  return path.startsWith(`${root}/`) ? path.slice(root.length + 1) : path;
}
