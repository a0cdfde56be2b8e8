/** Copies attached files into the project; the message then mentions the copies. */
import { translate } from '#studio/i18n/language.tsx';
import { INNER_ENDING } from '#studio/core-api/mentions/scan.ts';
import { blobToBase64 } from '#studio/platform/base64.ts';
import { type ProjectBridge, sanitizeItemName } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { joinProjectRelativePath, toPosixRelative } from '#studio/state/files/projectPaths.ts';

const MAX_AGENT_ATTACH_COUNT = 20;
/**
 * Holds only for files without a path on disk. Their content passes through memory as base64,
 * which is a third longer: 15 MiB become 20 MiB of text.
 */
const MAX_CLIPBOARD_ATTACH_BYTES = 15 * 1024 * 1024;
const AGENT_UPLOAD_DIR = 'agent-uploads';

const DOC_EXTS = '.md .txt .pdf .doc .docx'.split(' ');
const CODE_EXTS = '.ts .tsx .js .jsx .json .css .scss .html .vue .yaml .yml .xml'.split(' ');
const MEDIA_EXTS = '.mp4 .mov .webm .mkv .m4v .avi .png .jpg .jpeg .webp .gif .svg .mp3 .wav .aac .ogg .flac .m4a';
export const AGENT_ATTACH_ACCEPT = ['image/*', 'video/*', ...DOC_EXTS, ...CODE_EXTS, ...MEDIA_EXTS.split(' ')].join(
  ',',
);

/**
 * Used only when a pasted file's name has no extension.
 */
const MIME_EXT: Record<string, string> = {
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/jpg': '.jpg',
  'image/webp': '.webp',
  'image/gif': '.gif',
  'image/svg+xml': '.svg',
  'video/mp4': '.mp4',
  'video/webm': '.webm',
  'video/quicktime': '.mov',
};

/**
 * Lower case, with the dot: "A.PNG" gives ".png". A dot at the very start doesn't count, so ".env"
 * has no extension.
 */
const fileExtOf = (name: string) => (name.lastIndexOf('.') > 0 ? name.slice(name.lastIndexOf('.')).toLowerCase() : '');

function mentionTextForRelativePath(path: string): string {
  const extension = fileExtOf(fileNameOf(path));
  if (DOC_EXTS.includes(extension)) return `@docs/${path}`;
  return `@${CODE_EXTS.includes(extension) ? 'code' : 'assets'}/${path}`;
}

/** Replaces what would end a mention early, such as "@" or an inner ".jpg", and "..", which tools refuse in paths. */
export const sanitizeAttachFileName = (name: string): string =>
  sanitizeItemName(
    name
      .replace(INNER_ENDING, '_')
      .replace(/[<>:"/\\|?*@\p{Cc}\s_]+/gu, '_')
      .replace(/\.{2,}/g, '.')
      .replace(/^[_.]+|_$/g, ''),
  ) || 'attachment';

export function clipboardFileName({ name, type }: Pick<File, 'name' | 'type'>): string {
  const safe = sanitizeAttachFileName(name);
  if (fileExtOf(safe)) return safe;
  // A PNG named "shot" becomes "shot-<milliseconds>.png". A file without a name comes back from
  // the sanitizer as "attachment" and is called "pasted" instead. Types that aren't in the table
  // get ".bin".
  return `${safe === 'attachment' ? 'pasted' : safe}-${Date.now()}${MIME_EXT[type] ?? '.bin'}`;
}

/**
 * Finds a name that isn't taken in the folder. If "a.PNG" exists, "a-2.PNG" is tried, then
 * "a-3.PNG"; the extension keeps its case. Nothing reserves the name, so it must be used before
 * the next search.
 */
async function freeName(bridge: ProjectBridge, folder: string, name: string): Promise<string> {
  const stem = name.slice(0, name.length - fileExtOf(name).length);
  let free = name;
  for (let number = 2; await bridge.pathExists(`${folder}/${free}`); number++) {
    free = `${stem}-${number}${name.slice(stem.length)}`;
  }
  return free;
}

/**
 * The bridge copies the file first, and the copy is renamed only if its name could break a
 * mention. Gives undefined if the bridge reports no copy.
 */
async function copyIn(bridge: ProjectBridge, folder: string, source: string): Promise<string | undefined> {
  const [copy] = (await bridge.importPaths([source], folder)).paths;
  if (!copy) return undefined;
  const safe = sanitizeAttachFileName(fileNameOf(copy));
  return safe === fileNameOf(copy) ? copy : bridge.renamePath(copy, await freeName(bridge, folder, safe));
}

/**
 * For content without a source path, such as a pasted screenshot. The name is made mention-proof
 * before the write, so no rename is needed.
 */
async function writeIn(bridge: ProjectBridge, folder: string, file: File): Promise<string> {
  const path = `${folder}/${await freeName(bridge, folder, clipboardFileName(file))}`;
  await bridge.writeBinaryFile(path, await blobToBase64(file));
  return path;
}

/** Copies files into the project and gives the copies' mentions. Never rejects: `errors` reports the failed files. */
export async function importFilesIntoProject(
  files: readonly File[],
  projectRoot: string | null,
): Promise<{ mentions: string[]; errors: string[] }> {
  const bridge = globalThis.vantoroDesktop?.project;
  if (!projectRoot) return { mentions: [], errors: [translate('agent.attach.open_first', '请先打开一个作品')] };
  if (!bridge) return { mentions: [], errors: [translate('agent.attach.desktop_only', '添加文件需要桌面端')] };

  const folder = joinProjectRelativePath(projectRoot, AGENT_UPLOAD_DIR);
  const mentions: string[] = [];
  const errors: string[] = [];
  const max = MAX_AGENT_ATTACH_COUNT;
  // Too many files don't stop the import: of 23, the first 20 are handled and a single error tells
  // of the rest.
  if (files.length > max) {
    errors.push(translate('agent.attach.too_many', '一次最多添加 {max} 个文件，已忽略多余项', { max }));
  }
  // One file at a time, because `freeName` looks at what is on disk: side by side, two files of
  // the same name could both find it free.
  for (const file of files.slice(0, max)) {
    const name = file.name || translate('agent.attach.unnamed', '未命名文件');
    try {
      const source = bridge.getPathForFile(file);
      // A file with a source path is copied whatever its size.
      if (!source && file.size > MAX_CLIPBOARD_ATTACH_BYTES) {
        const pasted = file.name || translate('agent.attach.clipboard', '剪贴板文件');
        errors.push(translate('agent.attach.too_large', '{name}超过 15MB，请改用回形针或拖入', { name: pasted }));
        continue;
      }
      const path = await (source ? copyIn(bridge, folder, source) : writeIn(bridge, folder, file));
      // Two failures are told apart below: no path means that nothing was imported, while a path
      // without a relative form means that the copy can't be mentioned.
      const relativePath = path && toPosixRelative(path, projectRoot);
      if (relativePath) mentions.push(mentionTextForRelativePath(relativePath));
      else if (path) errors.push(translate('agent.attach.outside', '{name}无法解析工程内路径', { name }));
      else errors.push(translate('agent.attach.failed', '{name}导入失败', { name }));
    } catch (error) {
      // Caught inside the loop, so the files after this one still get their turn.
      errors.push(translate('common.labelled', '{label}：{value}', { label: name, value: errorText(error) }));
    }
  }
  return { mentions, errors };
}
