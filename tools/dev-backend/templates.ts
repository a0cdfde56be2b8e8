// Templates from submission over review to the catalog; each backend keeps its own in memory.
import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { type Answer, type ApiCall, type Routes, USER } from './routes.ts';
import type { DevStorage, StoredObject } from './storage.ts';

/**
 * The digest ties an asset to its bytes: assets with the same sha256 share one stored object,
 * whatever their paths.
 */
interface Asset {
  relativePath: string;
  sha256: string;
  size: number;
  contentType: string;
}

export interface TemplateContent {
  title: string;
  description: string;
  entries: Record<string, string>;
  assets: Asset[];
}

interface Template extends TemplateContent {
  id: string;
  status: 'draft' | 'pending_review' | 'approved' | 'rejected';
  reviewReason: string | null;
  createdAt: string;
}

/** The catalog needs no sign-in, and a review's manifest goes by its ticket. */
export const OPEN_TEMPLATE_PATHS = ['/api/templates', '/api/template-review-download/'];

const succeed = (fields: object = {}): Answer => ({ body: { success: true, ...fields } });
const refuse = (status: number, message: string, code?: string): Answer => ({
  status,
  body: { success: false, message, code },
});
const eligible = () => succeed({ status: 'enabled', eligible: true, accountAvailable: true });

/**
 * A submission is added as a draft; each asset is then signed, uploaded to the storage and
 * completed, and submit puts the template before the reviewers. decide brings it into the catalog
 * or rejects it. Bytes are tracked by digest apart from the templates, so a file confirmed once
 * serves later submissions too.
 */
export class DevTemplates {
  private readonly templates: Template[] = [];
  /** Storage keys by digest. */
  private readonly verified = new Map<string, string>();
  /** Digests by upload token. */
  private readonly uploads = new Map<string, string>();
  /** Template ids by ticket. */
  private readonly tickets = new Map<string, string>();

  constructor(private readonly storage: DevStorage) {}

  /**
   * Calls below a submission are told apart by the end of their path: "/sign", "/complete", and
   * anything else submits. The review calls work alike, with "/decision" deciding and the rest
   * issuing a ticket.
   */
  readonly routes: Routes = {
    'GET /api/templates': (call) => this.list('approved', call),
    'GET /api/templates/*': this.about((template) =>
      template.status === 'approved' ? this.manifest(template) : refuse(404, '模版不存在'),
    ),
    'GET /api/template-review/eligibility': eligible,
    'GET /api/template-review/items': (call) => this.list('pending_review', call),
    'POST /api/template-review/*': this.about((template, { path, json }) =>
      path.endsWith('/decision') ? this.decide(template, json) : this.issueTicket(template),
    ),
    'GET /api/template-review-download/*': this.about((template, { headers: { authorization = '' } }) =>
      this.tickets.get(authorization.replace('Bearer ', '')) === template.id
        ? this.manifest(template)
        : refuse(403, '下载凭证无效'),
    ),
    'GET /api/template-submissions/eligibility': eligible,
    'GET /api/template-submissions/mine': () => succeed({ items: this.templates.map((each) => this.card(each)) }),
    'POST /api/template-submissions': ({ json }) => succeed({ id: this.add(json as TemplateContent, 'draft') }),
    'POST /api/template-submissions/*': this.about((template, { path, json }) => {
      if (path.endsWith('/sign')) return this.sign(json);
      return path.endsWith('/complete') ? this.complete(json) : this.submit(template);
    }),
  };

  /** Gives the new template's id. */
  add(content: TemplateContent, status: Template['status'] = 'approved'): string {
    // Turns the ISO time into "YYYY-MM-DD hh:mm:ss" by cutting the milliseconds and the zone mark;
    // the time is still UTC.
    const createdAt = new Date().toISOString().slice(0, 19).replace('T', ' ');
    // The id comes after the spread so that one in the submitted content can't replace it. Putting
    // the template in front keeps lists newest first, and makes it the entry whose id is returned
    // below.
    this.templates.unshift({ ...content, id: randomUUID(), status, reviewReason: null, createdAt });
    return this.templates[0]!.id;
  }

  /** Makes a file available to templates, as a confirmed upload does. Gives its key in the storage. */
  keep(sha256: string, object: StoredObject): string {
    // A known digest keeps its key, so addresses that were already signed for it go on working.
    const key = this.verified.get(sha256) ?? `template-verified/${randomUUID()}`;
    this.storage.objects.set(key, object);
    this.verified.set(sha256, key);
    return key;
  }

  private about(answer: (template: Template, call: ApiCall) => Answer): Routes[string] {
    return (call) => {
      // The id is the fourth piece of the split path: "/api/templates/7" gives "", "api",
      // "templates", "7". Routes wrapped by this must have their id in that place, with any action
      // after it.
      const template = this.templates.find(({ id }) => id === call.path.split('/')[3]);
      return template ? answer(template, call) : refuse(404, '模版不存在');
    };
  }

  private addressOf({ sha256 }: Asset): string {
    // An asset whose digest was never confirmed still gets a signed address, under the key
    // "missing", so building a card or manifest does not fail over it.
    return this.storage.sign('GET', this.verified.get(sha256) ?? 'missing');
  }

  private card({ id, title, description, status, reviewReason, createdAt, assets }: Template) {
    const pictures = assets.filter(({ contentType }) => contentType.startsWith('image/'));
    // An image with "cover" in its path is preferred, then the first image; a template without
    // images has a null coverUrl.
    const cover = pictures.find(({ relativePath }) => relativePath.includes('cover')) ?? pictures[0];
    const assetBytes = assets.reduce((sum, { size }) => sum + size, 0);
    const facts = { coverUrl: cover ? this.addressOf(cover) : null, assetBytes, assetCount: assets.length };
    return { id, title, description, status, reviewReason, createdAt, userId: USER.userId, ...facts };
  }

  private list(status: Template['status'], { query }: ApiCall): Answer {
    const [page, pageSize] = [Number(query.page ?? 1), Number(query.pageSize ?? 12)];
    const found = this.templates.filter((each) => each.status === status && each.title.includes(query.q ?? ''));
    // Pages count from 1: page 2 of 12 is slice(12, 24). A page past the end is empty, while total
    // still counts everything found.
    const items = found.slice((page - 1) * pageSize, page * pageSize).map((each) => this.card(each));
    return succeed({ items, total: found.length, page, pageSize });
  }

  private manifest({ id, title, entries, assets }: Template): Answer {
    // Assets go out as an object keyed by relative path, so of two assets with the same path only
    // the later remains.
    const signed = assets.map((asset) => [asset.relativePath, { ...asset, downloadUrl: this.addressOf(asset) }]);
    // 43,200 seconds are the 12 hours that the storage signs addresses for by default; a change
    // there has to be repeated here.
    return succeed({ id, title, entries, assets: Object.fromEntries(signed), expiresIn: 43_200 });
  }

  private issueTicket({ id }: Template): Answer {
    // 32 random bytes make 64 hex characters. The caller returns them as a Bearer token, which the
    // download route compares with this template's id.
    const ticket = randomBytes(32).toString('hex');
    this.tickets.set(ticket, id);
    return succeed({ ticket, expiresIn: 300 });
  }

  private decide(template: Template, json: unknown): Answer {
    // Of two reviewers who decide at once, the second gets the conflict and the first decision
    // stands.
    if (template.status !== 'pending_review') return refuse(409, '该投稿已被处理', 'TEMPLATE_REVIEW_CONFLICT');
    const { action, reason } = json as { action: string; reason: string };
    // Only "approve" approves; any other action rejects.
    template.status = action === 'approve' ? 'approved' : 'rejected';
    template.reviewReason = reason || null;
    return succeed();
  }

  private sign(json: unknown): Answer {
    const { sha256 } = json as { sha256: string };
    // Bytes that are already confirmed need no second upload, so the caller gets neither address
    // nor token and can skip complete.
    if (this.verified.has(sha256)) return succeed({ exists: true });
    const uploadToken = randomUUID();
    // Remembers the digest that was promised, so that complete can hold the uploaded bytes against
    // it and not against a new claim.
    this.uploads.set(uploadToken, sha256);
    const uploadUrl = this.storage.sign('PUT', `template-uploads/${uploadToken}`);
    return succeed({ exists: false, uploadUrl, uploadToken });
  }

  private complete(json: unknown): Answer {
    const { uploadToken } = json as { uploadToken: string };
    const sha256 = this.uploads.get(uploadToken);
    const bytes = this.storage.objects.get(`template-uploads/${uploadToken}`);
    if (!sha256 || !(bytes instanceof Uint8Array)) return refuse(410, '上传凭证已过期', 'TEMPLATE_UPLOAD_EXPIRED');
    // The upload is removed before the digest is checked. After a mismatch the bytes have to be
    // sent again, and completing the same upload twice gives 410.
    this.storage.objects.delete(`template-uploads/${uploadToken}`);
    if (createHash('sha256').update(bytes).digest('hex') !== sha256) return refuse(422, '素材摘要不符');
    // Files the bytes under a new key, apart from the upload address, which can still be written
    // to while its signature lasts.
    this.keep(sha256, bytes);
    return succeed();
  }

  private submit(template: Template): Answer {
    // Each digest must have been confirmed, by this template's uploads or earlier ones. A template
    // without assets passes.
    if (!template.assets.every(({ sha256 }) => this.verified.has(sha256))) return refuse(409, '素材尚未上传完整');
    template.status = 'pending_review';
    return succeed();
  }
}
