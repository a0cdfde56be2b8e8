/** The backend's list of reviewed community extensions. */
import { z } from 'zod';
import { throwOnOutage } from '#studio/auth/outage.ts';
import type { ExtensionSlotTag } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { API_BASE } from '#studio/auth/fetchProxy.ts';
import { normalizeSlotTags } from '#studio/player-extensibility/mounts/slots.ts';

/** Recognises official extensions by id. They ship with the player, so they are neither listed nor published here. */
export const isOfficialId = (id: string): boolean => id.toLowerCase().startsWith('ext.vantoro.');

/**
 * The minimum length makes an empty string fail as well, so textOr('1.0.0') turns '', null, 5 and
 * a missing field alike into '1.0.0'.
 */
const textOr = (fallback: string) => z.string().min(1).catch(fallback);

/**
 * The id decides whether a package is kept: without a string id, or with an official one, it fails
 * and readItems drops it. Other fields fall back instead; a count of "12" becomes 12 and "abc"
 * becomes 0. The publisher's fallback is a function, so it is translated when the item is parsed.
 */
const PackageSchema = z
  .object({
    id: z.string().refine((id) => !isOfficialId(id)),
    name: textOr(''),
    publisher: z
      .string()
      .min(1)
      .catch(() => translate('extensions.market.unknown_publisher', '未知开发者')),
    category: textOr(''),
    badge: textOr(''),
    slotTags: z.array(z.unknown()).catch([]).transform(normalizeSlotTags),
    summary: textOr(''),
    descriptionMd: textOr(''),
    iconName: textOr('package'),
    downloadCount: z.coerce.number().catch(0),
    latestVersion: textOr('1.0.0'),
  })
  .transform((item) => ({ ...item, name: item.name || item.id }));
export type MarketplacePackage = z.output<typeof PackageSchema>;

/**
 * Numeric ids become strings and a missing name becomes the id, so { id: 7 } yields id "7" and
 * name "7".
 */
const CategorySchema = z
  .object({ id: z.union([z.string().min(1), z.number().transform(String)]), name: textOr('') })
  .transform(({ id, name }) => ({ id, name: name || id }));
export type MarketplaceCategory = z.output<typeof CategorySchema>;

export interface MarketplaceQuery {
  slots?: readonly ExtensionSlotTag[];
  slotMode?: 'all' | 'any';
  category?: string;
  keyword?: string;
}

/**
 * Sends one request and returns the parsed body, unchecked. The failure text opens the error
 * message, followed by the HTTP status.
 */
async function ask(path: string, failure: string, method = 'GET'): Promise<unknown> {
  const response = await fetch(`${API_BASE}/api/marketplace/${path}`, { method, credentials: 'include' });
  throwOnOutage(response);
  const { ok, status } = response;
  if (status === 401)
    throw new Error(
      translate('extensions.market.signed_out', '{failure}（HTTP {status}），请先登录', { failure, status }),
    );
  if (!ok) throw new Error(translate('extensions.market.refused', '{failure}（HTTP {status}）', { failure, status }));
  // A body that isn't JSON becomes undefined, which the callers' schemas reject, so each caller
  // decides what that means.
  return response.json().catch(() => undefined);
}

/** Reads the items of an answer, leaving out malformed ones. Undefined if the answer holds no list. */
function readItems<Item>(answer: unknown, schema: z.ZodType<Item>): Item[] | undefined {
  const list = z.object({ success: z.literal(true), items: z.array(z.unknown()) }).safeParse(answer).data;
  // A malformed item turns into an empty array, which flatMap removes: three items with one bad
  // give two.
  return list?.items.flatMap((item) => schema.safeParse(item).data ?? []);
}

export async function fetchMarketplacePackages(query: MarketplaceQuery = {}): Promise<MarketplacePackage[]> {
  const { slots = [], slotMode = 'any', category, keyword } = query;
  // One pair per slot, so two slots give slot=a&slot=b; an object with a single slot key couldn't
  // hold both.
  const search = new URLSearchParams(slots.map((slot) => ['slot', slot]));
  if (slots.length > 1) search.set('slotMode', slotMode);
  if (category && category !== 'all') search.set('category', category);
  if (keyword?.trim()) search.set('keyword', keyword.trim());
  const path = search.size > 0 ? `extensions?${search.toString()}` : 'extensions';
  const packages = readItems(
    await ask(path, translate('extensions.market.list_failed', '读取扩展商城失败')),
    PackageSchema,
  );
  // An empty list passes and is returned; only an answer without a list throws.
  if (!packages) throw new Error(translate('extensions.market.bad_answer', '扩展商城返回格式不正确'));
  return packages;
}

/**
 * Unlike the package list, an answer without a list counts as no categories here. A failed request
 * still rejects.
 */
export async function fetchMarketplaceCategories(): Promise<MarketplaceCategory[]> {
  return (
    readItems(
      await ask('categories', translate('extensions.market.categories_failed', '读取分类失败')),
      CategorySchema,
    ) ?? []
  );
}

/**
 * Asks for the package's address and its SHA-256 digest. Throws without a valid digest, so nothing unchecked is
 * installed.
 */
export async function downloadMarketplacePackage(extensionId: string) {
  const answer = await ask(
    `extensions/${encodeURIComponent(extensionId)}/download`,
    translate('extensions.market.ticket_failed', '请求扩展下载地址失败'),
    'POST',
  );
  // A missing digest becomes '' and passes this step, so that the check below can refuse it with
  // its own message.
  const ticket = z.object({ downloadUrl: z.string().min(1), sha256: textOr('') }).safeParse(answer).data;
  if (!ticket) throw new Error(translate('extensions.market.no_package', '该版本没有可下载的扩展包'));
  // SHA-256 has 32 bytes, hence 64 hex digits, in either case.
  if (!/^[0-9a-f]{64}$/i.test(ticket.sha256))
    throw new Error(translate('extensions.market.no_digest', '扩展包缺少有效的 SHA-256，已阻止安装'));
  return ticket;
}
