// The extension marketplace and its submissions. Nobody reviews here: `POST /dev/review` does, with
// { status: 'approved' | 'rejected', reason?, id? }; without an id it decides all that wait.
import { createHash, randomUUID } from 'node:crypto';
import type { Answer, Routes } from './routes.ts';
import type { DevStorage } from './storage.ts';

/**
 * A submission starts as a draft, goes to pending_review once its package is confirmed, and is
 * then approved or rejected by a review. Only the first two states can still be withdrawn.
 */
type Status = 'draft' | 'pending_review' | 'approved' | 'rejected' | 'withdrawn';

interface Submission {
  id: string;
  extensionId: string;
  name: string;
  publisher: string;
  category: string;
  slotTags: string[];
  summary: string;
  descriptionMd?: string;
  version: string;
  sha256: string;
  status: Status;
  reviewReason: string | null;
  packageUrl: null;
  createdAt: string;
}

const CATEGORIES = [
  { id: 'mystery', name: '悬疑推理', sortOrder: 1 },
  { id: 'romance', name: '恋爱养成', sortOrder: 2 },
  { id: 'tools', name: '创作工具', sortOrder: 3 },
];

const succeed = (fields: object = {}): Answer => ({ body: { success: true, ...fields } });
const refuse = (status: number, message: string): Answer => ({ status, body: { success: false, message } });
/**
 * The key hangs on the submission, not on the extension, so two versions of one extension keep
 * separate packages. Upload, digest check and download all have to use this same key.
 */
const keyOf = ({ id }: Submission) => `extensions/${id}.zip`;
/** The two steps at the end of "…/{id}/{action}". */
const idAndAction = (path: string) => path.split('/').slice(-2).map(decodeURIComponent);

export function marketplaceRoutes(storage: DevStorage): Routes {
  /** Newest first. */
  const submissions: Submission[] = [];
  /** By extension, the submission that was approved last. */
  const listed = new Map<string, Submission>();
  // Holds one extension id per download, repeats included; the list counts the matching entries to
  // get downloadCount.
  const downloads: string[] = [];

  function complete(submission: Submission): Answer {
    if (submission.status !== 'draft') return refuse(409, '该投稿已经提交');
    const stored = storage.objects.get(keyOf(submission));
    // With nothing uploaded, digest is false rather than a string, so it differs from the declared
    // sha256 and the submission stays a draft. The uploader may then send the package again and
    // repeat the step.
    const digest = stored instanceof Uint8Array && createHash('sha256').update(stored).digest('hex');
    if (digest !== submission.sha256) return refuse(400, '上传的扩展包与声明的摘要不一致');
    submission.status = 'pending_review';
    return succeed();
  }

  function withdraw(submission: Submission): Answer {
    if (!['draft', 'pending_review'].includes(submission.status)) return refuse(409, '该投稿已不能撤回');
    submission.status = 'withdrawn';
    return succeed();
  }

  return {
    'GET /api/marketplace/categories': () => succeed({ items: CATEGORIES }),
    'GET /api/marketplace/extensions': ({ query: { slotMode, category, keyword = '' }, search }) => {
      // The query record keeps one value per name, so repeated slots are read from the raw search:
      // "?slot=a&slot=b" gives ["a", "b"].
      const slots = new URLSearchParams(search).getAll('slot');
      // With slots a and b asked for, an extension tagged only a passes unless slotMode is "all",
      // which demands both. Asking for no slot lets everything through.
      const hasSlots = ({ slotTags }: Submission) =>
        slots.length === 0 || slots[slotMode === 'all' ? 'every' : 'some']((slot) => slotTags.includes(slot));
      // The public card carries the extension's id in place of the submission's, and calls the
      // state "published" whatever the submission says.
      const items = [...listed.values()]
        .filter((item) => hasSlots(item) && (!category || item.category === category))
        .filter(({ name, summary, publisher }) =>
          [name, summary, publisher].join('\n').toLowerCase().includes(keyword.toLowerCase()),
        )
        .map(({ extensionId, version, ...item }) => ({
          ...item,
          id: extensionId,
          status: 'published',
          latestVersion: version,
          downloadCount: downloads.filter((id) => id === extensionId).length,
        }));
      return succeed({ items });
    },
    'POST /api/marketplace/extensions/*': ({ path }) => {
      const [id = '', action] = idAndAction(path);
      const item = listed.get(id);
      if (!item || action !== 'download') return refuse(404, '扩展不存在');
      // A download counts when its address is handed out, whether or not the package is then
      // fetched.
      downloads.push(id);
      return succeed({ downloadUrl: storage.sign('GET', keyOf(item)), version: item.version, sha256: item.sha256 });
    },
    'GET /api/extensions/submissions/mine': () => succeed({ items: submissions }),
    'POST /api/extensions/submissions': ({ json }) => {
      // The request is spread first so that the fields below overwrite whatever it says: a client
      // can't choose its own id or begin as approved.
      const submission: Submission = {
        ...(json as Submission),
        id: randomUUID(),
        status: 'draft',
        reviewReason: null,
        packageUrl: null,
        createdAt: new Date().toISOString(),
      };
      // The pattern is tied to the start only: "1.0.0-beta" passes and "1.0" is refused. It runs
      // before the submission is stored, so a refused one leaves no trace.
      if (!/^\d+\.\d+\.\d+/.test(submission.version)) return refuse(400, '版本号必须形如 1.0.0');
      submissions.unshift(submission);
      return succeed({ id: submission.id, uploadUrl: storage.sign('PUT', keyOf(submission)) });
    },
    'POST /api/extensions/submissions/*': ({ path }) => {
      const [id, action] = idAndAction(path);
      const submission = submissions.find((other) => other.id === id);
      if (submission && action === 'complete') return complete(submission);
      return submission && action === 'withdraw' ? withdraw(submission) : refuse(404, '投稿不存在');
    },
    'POST /dev/review': ({ json }) => {
      const {
        id,
        status,
        reason = null,
      } = json as { id?: string; status: 'approved' | 'rejected'; reason?: string | null };
      // Only waiting submissions are taken, so a second review of the same id changes nothing and
      // reports 0.
      const waiting = submissions.filter((item) => item.status === 'pending_review' && (!id || item.id === id));
      // The list is newest first, so it is walked backwards. If 1.0.0 and 1.1.0 of one extension
      // both wait, 1.1.0 is set last and stays listed.
      for (const submission of waiting.toReversed()) {
        Object.assign(submission, { status, reviewReason: reason });
        // A rejection leaves the map alone, so an earlier approved version stays in the
        // marketplace.
        if (status === 'approved') listed.set(submission.extensionId, submission);
      }
      return succeed({ reviewed: waiting.length });
    },
  };
}
