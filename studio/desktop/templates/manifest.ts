// Checks the manifest of a template. Nothing is written to the disk before all of it has passed.
import { ingestPloqEntries } from '#schema/loader.ts';
import { validateTemplateDownloadUrl } from './addresses.ts';
import {
  isStructurePath,
  TEMPLATE_FILE_LIMIT,
  templateContentType,
  validateTemplatePath,
} from '../bridge/templatePaths.ts';
import {
  CHAPTER_ENTRY,
  is64Hex,
  isCountUpTo,
  TEMPLATE_ASSET_LIMIT,
  TEMPLATE_DOWNLOAD_TOTAL_LIMIT,
  TEMPLATE_TEXT_LIMIT,
  validateTemplateEntries,
} from './rules.ts';
import { isRecord } from '../unknownValues.ts';

const MAX_TITLE_LENGTH = 120;

export interface TemplateManifestAsset {
  sha256: string;
  size: number;
  contentType: string;
  downloadUrl: string;
}

export interface TemplateManifest {
  success: true;
  id: string;
  title: string;
  entries: Record<string, string>;
  assets: Record<string, TemplateManifestAsset>;
  expiresIn: number;
}

export function validateTemplateManifest(
  value: unknown,
  id: string,
  totalLimit = TEMPLATE_DOWNLOAD_TOTAL_LIMIT,
): TemplateManifest {
  const body = object(value);
  const { title, expiresIn } = body;
  const isTitle = typeof title === 'string' && title.trim() !== '' && title.length <= MAX_TITLE_LENGTH;
  if (body.success !== true || body.id !== id || !isCountUpTo(expiresIn) || !isTitle) {
    throw new Error('模板 manifest 标识或标题不合法');
  }
  const entries = Object.fromEntries(validateTemplateEntries(body.entries));
  if (Object.keys(entries).some((path) => path.includes('.tmp-') || path.includes('..'))) {
    throw new Error('模板结构路径与 SnapshotJournal 保留路径冲突');
  }
  const assets = validateAssets(object(body.assets), entries, totalLimit);
  assertFoldersAgree([...Object.keys(entries), ...Object.keys(assets)]);
  assertStoryReferences(entries);
  ingestPloqEntries(entries);
  return { success: true, id, title: title.trim(), entries, assets, expiresIn };
}

/** Returns the template's story files for a new work, with its own id and the template's title. */
export function patchTemplateIdentity({ entries, title }: TemplateManifest, bundleId: string): Record<string, string> {
  const main = object(JSON.parse(entries['main.json']!));
  const meta = { ...object(main.meta), bundleId, title };
  const patched = { ...entries, 'main.json': JSON.stringify({ ...main, meta }, null, 2) };
  ingestPloqEntries(patched);
  return patched;
}

function object(value: unknown): Record<string, unknown> {
  if (!isRecord(value)) throw new Error('模板 manifest 字典不合法');
  return value;
}

function validateAssets(given: Record<string, unknown>, entries: Record<string, string>, totalLimit: number) {
  const taken = new Set(Object.keys(entries).map((path) => path.toLowerCase()));
  if (taken.size + Object.keys(given).length > TEMPLATE_FILE_LIMIT) throw new Error('模板文件数量超限');
  const assets: TemplateManifest['assets'] = {};
  const byDigest = new Map<string, TemplateManifestAsset>();
  let total = Object.values(entries).reduce((sum, text) => sum + Buffer.byteLength(text), 0);
  for (const [path, record] of Object.entries(given)) {
    const folded = validateTemplatePath(path).toLowerCase();
    if (folded.startsWith('chapters/')) throw new Error('模板素材不能进入结构目录');
    if (taken.has(folded)) throw new Error('模板路径大小写冲突');
    if (isStructurePath(path)) throw new Error(`模板素材不能使用保留名称: ${path}`);
    taken.add(folded);
    const asset = validateAsset(path, object(record));
    const twin = byDigest.get(asset.sha256) ?? asset;
    if (twin.size !== asset.size || twin.contentType !== asset.contentType) {
      throw new Error('同摘要素材大小与 contentType 必须一致');
    }
    byDigest.set(asset.sha256, asset);
    total += asset.size;
    if (total > totalLimit) throw new Error('模板总大小超限');
    assets[path] = asset;
  }
  return assets;
}

function validateAsset(path: string, record: Record<string, unknown>): TemplateManifestAsset {
  const { sha256, size, contentType } = record;
  const expected = templateContentType(path);
  const accepted = expected === 'audio/wav' ? [expected, 'audio/x-wav'] : [expected];
  if (typeof contentType !== 'string' || !accepted.includes(contentType)) {
    throw new Error('模板素材扩展名与 contentType 不匹配');
  }
  const limit = expected === 'application/json' ? TEMPLATE_TEXT_LIMIT : TEMPLATE_ASSET_LIMIT;
  if (!is64Hex(sha256) || !isCountUpTo(size, limit)) throw new Error('模板素材摘要或大小不合法（最大 512 MiB）');
  return { sha256, size, contentType, downloadUrl: validateTemplateDownloadUrl(record.downloadUrl) };
}

/** Throws if folders differ only in letter case, or a file is named like a folder: some disks can't hold both. */
function assertFoldersAgree(paths: string[]): void {
  const files = new Set(paths.map((path) => path.toLowerCase()));
  const spellings = new Map<string, string>();
  for (const path of paths) {
    for (const { index } of path.matchAll(/\//g)) {
      const folder = path.slice(0, index);
      const folded = folder.toLowerCase();
      if (files.has(folded)) throw new Error('模板文件路径与目录祖先重叠');
      if ((spellings.get(folded) ?? folder) !== folder) throw new Error('模板目录大小写冲突');
      spellings.set(folded, folder);
    }
  }
}

function assertStoryReferences(entries: Record<string, string>): void {
  const main = object(JSON.parse(entries['main.json']!));
  const [variables, markdown] = [object(main.variables), object(main.markdown)];
  const isChapter = (chapter: unknown) => {
    const { path } = object(chapter);
    return typeof path === 'string' && CHAPTER_ENTRY.test(path) && path in entries;
  };
  const isSound =
    variables.path === 'variables.json' &&
    markdown.path === 'interactive.md' &&
    (main.resources === undefined || object(main.resources).path === 'resources.json') &&
    Array.isArray(main.chapters) &&
    main.chapters.every(isChapter);
  if (!isSound) throw new Error('模板 PLOQ 结构引用不合法');
}
