// Checks that a website has the files that its player will ask for.
import { readFile, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { Fields } from '../../bridge/records.ts';
import { isPathInsideRoot } from '../../project/projectFs.ts';
import { isRecord } from '../../unknownValues.ts';

const RESOURCE_ID = /^[0-9a-f]{64}$/i;
const ASSET_FIELD = /(?:assetId|optionBackgroundImage|optionBorderImage|optionClickSound)$/i;

/** File names in "assets" by the keys under which the player looks them up. */
type AssetIndex = Map<string, string>;

export async function validateWebExport(folder: string): Promise<void> {
  const readRecord = async (name: string) => {
    await sizeOf(folder, name);
    return asRecord(JSON.parse(await readFile(join(folder, name), 'utf8')), name);
  };
  await sizeOf(folder, 'bundle.ploq');
  await sizeOf(folder, 'index.html');
  const entries = await readRecord('index.json');
  const bundle = await readRecord('bundle.json');
  const loading = await readRecord('loading-screen.json');

  const index = await checkIndex(folder, entries);
  checkReferences([bundle, loading], index);
  for (const tree of Object.values(asRecord(loading.resources, 'loading.resources'))) {
    await checkLoadingAssets(folder, tree, index);
  }
}

function asRecord(value: unknown, name: string): Fields {
  if (!isRecord(value)) throw new Error(`Web 导出数据无效：${name}`);
  return value;
}

async function sizeOf(folder: string, name: string): Promise<number> {
  const path = resolve(folder, name);
  if (!isPathInsideRoot(folder, path)) throw new Error(`Web 资产路径越界：${name}`);
  const state = await stat(path).catch(() => null);
  if (!state?.isFile() || state.size === 0) throw new Error(`Web 导出文件缺失或为空：${name}`);
  return state.size;
}

async function checkIndex(folder: string, entries: Fields): Promise<AssetIndex> {
  const index: AssetIndex = new Map();
  for (const [key, entry] of Object.entries(entries)) {
    const { fileName, size } = asRecord(entry, `index.${key}`);
    if (typeof fileName !== 'string' || !/^[^/\\]+$/.test(fileName)) throw new Error(`Web 资源索引文件名无效：${key}`);
    if (RESOURCE_ID.test(key) && !fileName.startsWith(`${key}.`)) {
      throw new Error(`Web 资源 hash 与索引文件名不一致：${key}`);
    }
    const path = `assets/${fileName}`;
    if (size !== (await sizeOf(folder, path))) throw new Error(`Web 资源索引大小不一致：${path}`);
    index.set(key, fileName);
  }
  return index;
}

function checkReferences(node: unknown, index: AssetIndex): void {
  if (!node || typeof node !== 'object') return;
  for (const [key, value] of Object.entries(node)) {
    if (typeof value !== 'string') checkReferences(value, index);
    else if (RESOURCE_ID.test(value) && ASSET_FIELD.test(key) && !index.has(value)) {
      throw new Error(`Web bundle 资源引用缺少索引：${key}=${value}`);
    }
  }
}

async function checkLoadingAssets(folder: string, tree: unknown, index: AssetIndex): Promise<void> {
  const { assets, children } = asRecord(tree, 'loading.resources.folder');
  for (const asset of Array.isArray(assets) ? assets : []) {
    const { id, url } = asRecord(asset, 'loading.resources.asset');
    if (typeof url !== 'string' || !url || /^(?:https?|data|blob):/i.test(url)) continue;
    const name = decodeURIComponent(url.split(/[?#]/)[0]!).replace(/^\.\//, '');
    await sizeOf(folder, name);
    if (name.startsWith('assets/') && ![...index.values()].includes(name.slice('assets/'.length))) {
      throw new Error(`Web 资源未登记索引：${name}`);
    }
    const fileName = index.get(String(id));
    if (fileName && url !== `assets/${fileName}`) throw new Error(`Web loading 资源 URL 与索引不一致：${String(id)}`);
  }
  for (const child of Array.isArray(children) ? children : []) await checkLoadingAssets(folder, child, index);
}
