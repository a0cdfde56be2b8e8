// An outside asset service at "/dev/assets": canvases in folders and two libraries, filled with the sample work's media.
// Its files lie in the object storage under "assets/", whose faults give a stall or an expired preview.
import { readdirSync } from 'node:fs';
import { extname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Answer, ApiCall, Routes } from './routes.ts';
import type { DevStorage } from './storage.ts';

/** Any other key is refused with 403. */
export const DEV_ASSET_KEY = 'ck_dev_0123456789_assets';

const API = '/dev/assets/api/v1';
/**
 * Resolved from this module's own location, so the working directory doesn't matter.
 */
const SAMPLE = fileURLToPath(new URL('../../samples/lighthouse/assets', import.meta.url));
const FILE_EXTENSIONS = { image: ['.jpg'], video: ['.mp4', '.webm'], audio: ['.mp3', '.m4a', '.ogg', '.wav'] };

type Listed = [name: string, type: keyof typeof FILE_EXTENSIONS, categoryId?: string];

/**
 * The tree is held together by parentId alone, with null at the top level. Canvases point to a
 * folder by its id, or to none with an empty folderId.
 */
const FOLDERS = [
  { id: 'season', name: '第一季', parentId: null },
  { id: 'episode', name: '第 1 集', parentId: 'season' },
  { id: 'archive', name: '往期画布', parentId: null },
  { id: 'empty', name: '空文件夹', parentId: null },
];

// prettier-ignore
const CANVASES: { id: string; name: string; folderId: string; listed: Listed[] }[] = [
  { id: 'harbour', name: '海港', folderId: '', listed: [['灯塔.jpg', 'image'], ['角色', 'image'], ['角色', 'image'], ['靠岸', 'video'], ['海浪', 'audio']] },
  { id: 'blank', name: '空白画布', folderId: '', listed: [] },
  { id: 'dots', name: '等等...', folderId: 'season', listed: [['封面.jpg', 'image'], ['预告', 'video']] },
  { id: 'draft', name: '.草稿', folderId: 'episode', listed: [['分镜', 'image'], ['分镜', 'image'], ['开场', 'video'], ['旁白', 'audio']] },
  ...Array.from({ length: 120 }, (_, n) => ({ id: `old-${n}`, name: `画布 ${n + 1}`, folderId: 'archive', listed: [['封面', 'image']] as Listed[] })),
];

const CATEGORIES = [
  { id: 'people', name: '人物' },
  { id: 'places', name: '场景' },
];
// prettier-ignore
const LIBRARIES: Record<string, Listed[]> = {
  personal: [['守塔人', 'image', 'people'], ['礁石', 'image', 'places'], ['风暴', 'video', 'places'], ['钟声', 'audio']],
  enterprise: [['片头', 'video']],
};

/**
 * Shared by the whole module and read once, so files added to the sample later show up only after
 * a restart.
 */
let sampleFiles: string[] | undefined;

/**
 * Turns a short listing into full items. The id joins the source and the position, which keeps two
 * items of the same name apart and gives the same id on every call.
 */
function itemsOf(source: string, listed: Listed[]) {
  sampleFiles ??= readdirSync(SAMPLE, { recursive: true, encoding: 'utf8' }).toSorted();
  return listed.map(([name, type, categoryId], index) => {
    const files = sampleFiles!.filter((path) => FILE_EXTENSIONS[type].includes(extname(path)));
    // The source's length shifts the choice so that lists differ. For "harbour" (7 letters) and 3
    // images, position 0 takes file 7 % 3 = 1. The position counts across all types.
    const file = join(SAMPLE, files[(index + source.length) % files.length]!);
    const [id, fileExt] = [`${source}-${index}`, extname(file)];
    // A fixed figure, not measured from the file.
    const durationSec = type === 'image' ? undefined : 4;
    return { file, item: { id, name, type, categoryId, fileExt, durationSec, ossKey: `assets/${id}${fileExt}` } };
  });
}

/**
 * Types without items are listed with 0: "harbour" gives 3 images, 1 video and 1 audio.
 */
const countsOf = (listed: Listed[] = []) =>
  Object.fromEntries(
    Object.keys(FILE_EXTENSIONS).map((type) => [type, listed.filter(([, own]) => own === type).length]),
  );

/**
 * The cursor is the offset of the next page as text. The archive's 120 canvases come in pages of
 * 50, with cursors "50", "100" and then null.
 */
function listCanvases({ folderId, cursor = '0', limit = '50' }: ApiCall['query']): Answer {
  const within = (id: string) => CANVASES.filter((canvas) => canvas.folderId === id);
  // No folderId means the top level, the same as an empty one. They differ further down, where
  // folders are sent only if it was left out.
  const found = within(folderId ?? '');
  const end = Number(cursor) + Number(limit);
  const canvases = found
    .slice(Number(cursor), end)
    .map(({ id, name, listed }) => ({ id, name, itemCount: listed.length, itemCounts: countsOf(listed) }));
  const { personal, enterprise } = LIBRARIES;
  const body = {
    canvases,
    folders:
      folderId === undefined ? FOLDERS.map((folder) => ({ ...folder, projectCount: within(folder.id).length })) : [],
    nextCursor: end < found.length ? String(end) : null,
    libraryAccess: { personal: true, enterprise: true },
    libraryCounts: {
      personal: personal?.length,
      enterprise: enterprise?.length,
      personalCounts: countsOf(personal),
      enterpriseCounts: countsOf(enterprise),
    },
  };
  return { body };
}

export function assetServiceRoutes(storage: DevStorage): Routes {
  function answer({ path, query, headers, json }: ApiCall): Answer {
    if (headers.authorization !== `Bearer ${DEV_ASSET_KEY}`)
      return { status: 403, body: { error: '秘钥无效或已被吊销' } };
    if (path === `${API}/canvases`) return listCanvases(query);

    // A scope in the body wins over one in the query.
    const { assetIds = [], scope = query.scope ?? '' } = (json ?? {}) as { assetIds?: string[]; scope?: string };
    const [, canvasId] = /\/canvases\/([^/]+)/.exec(path) ?? [];
    const listed = canvasId ? CANVASES.find(({ id }) => id === canvasId)?.listed : LIBRARIES[scope];
    // Items are rebuilt on each call. Signing must use the same source as the listing did, or the
    // ids wouldn't match. An unknown source gives an empty list.
    const assets = itemsOf(canvasId ?? scope, listed ?? []);
    // The file is put into storage only when its address is asked for. An unknown id yields null
    // and leaves storage alone.
    const sign = (assetId: string | undefined) => {
      const asset = assets.find(({ item }) => item.id === assetId);
      if (asset) storage.objects.set(asset.item.ossKey, { file: asset.file });
      return asset ? storage.sign('GET', asset.item.ossKey) : null;
    };

    // Unknown ids stay in the answer with null as their address, and one of them doesn't fail the
    // batch.
    if (path.endsWith('/preview-batch'))
      return { body: { urls: Object.fromEntries(assetIds.map((id) => [id, sign(id)])) } };
    if (path.endsWith('/download')) {
      // The id is the segment just before "download".
      const location = sign(path.split('/').at(-2));
      return location
        ? { status: 302, headers: { location }, body: '' }
        : { status: 404, body: { error: '素材不存在' } };
    }
    // Comes after the preview and download branches, which answer for an unknown source in their
    // own way.
    if (!listed) return { status: 404, body: { error: '画布不存在' } };
    // Categories accompany a library only, not a canvas.
    return { body: { items: assets.map(({ item }) => item), ...(!canvasId && { categories: CATEGORIES }) } };
  }

  return {
    'GET /api/asset-providers': ({ headers: { host } }) => ({
      body: { providers: [{ providerKey: 'dev', name: '本地画布', baseUrl: `http://${host}/dev/assets` }] },
    }),
    [`GET ${API}/*`]: answer,
    [`POST ${API}/*`]: answer,
  };
}
