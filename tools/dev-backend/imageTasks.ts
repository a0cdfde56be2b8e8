/** The paid picture tasks without any model: the sent picture is cut at fixed places. */
import sharp from 'sharp';
import type { Answer, ApiCall, Routes } from './routes.ts';

const TASKS = '/api/media-edit/ai-tasks';
const DECOMPOSE = 'dola-seedream-5-0-pro-layer-decomposition';
const EXTRACT = '2089183443270852609';
const REPLACE = '2089186121103273986';
const KEPT_MS = 24 * 3_600_000;
const WORKING_MS = 300;

/**
 * How tasks end from now on, set with a POST of `{ mode }` to "/dev/image-tasks". Slow ones wait for another mode; with a
 * missing layer the last picture of every task can't be fetched.
 */
export type ImageTaskMode = 'normal' | 'slow' | 'failed' | 'expired' | 'missing-layer';

/** Left, top, width and height as shares of the picture. */
type Cut = readonly [number, number, number, number];

export const ELEMENT_CUTS: readonly Cut[] = [
  [0.1, 0.2, 0.25, 0.3],
  [0.6, 0.5, 0.3, 0.4],
];
const TEXT_CUTS: readonly Cut[] = [
  [0.2, 0.1, 0.6, 0.15],
  [0.35, 0.75, 0.3, 0.1],
];

interface Task {
  taskId: string;
  modelKey: string;
  status: 'processing' | 'succeeded' | 'failed';
  sourceName: string | undefined;
  createdAt: number;
  expiresAt: number;
  /**
   * Set by a claim. Once it holds a path, the stage reads "delivered" whatever the status.
   */
  assetPaths: string[];
  /** What the status says once it has succeeded. */
  result: { layerImages?: string[] } & Record<string, unknown>;
}

type Request = Record<string, string | undefined>;
type Push = (event: { topic: string; type: string; payload: unknown }) => void;

const FAILURE = '本地后端：任务按设定失败';
const FOR_EVERY_PAGE = { 'access-control-allow-origin': '*' };
const refused = (status: number, error: string): Answer => ({ status, body: { success: false, error } });

export function imageTaskRoutes(push: Push): Routes {
  // Tasks and their pictures are kept in memory and nothing removes them, not even past expiresAt.
  const tasks = new Map<string, Task>();
  const files = new Map<string, Buffer>();
  let mode: ImageTaskMode = 'normal';

  // Called by each task's timer and again on every change of mode. Only a task still processing is
  // settled, so a finished one keeps its outcome and is announced once.
  function finish(task: Task): void {
    if (mode === 'slow' || task.status !== 'processing') return;
    task.status = mode === 'failed' ? 'failed' : 'succeeded';
    // An expired task still succeeds, but its time lies a millisecond in the past.
    task.expiresAt = Date.now() + (mode === 'expired' ? -1 : KEPT_MS);
    const outcome =
      mode === 'failed' ? { type: 'error', payload: { error: FAILURE } } : { type: 'result', payload: task.result };
    push({ topic: `task:${task.taskId}`, ...outcome });
  }

  async function submit({ path, json, headers }: ApiCall): Promise<Answer> {
    const modelKey = path.slice(TASKS.length + 1);
    const request = json as Request;
    const address = request.imageDataUrl ?? request.imageUrl ?? '';
    if (!/^(?:data|https?):/i.test(address)) return refused(400, '无法读取图片：需要 data URL 或网络地址');
    // fetch reads data URLs as well as web addresses, so both kinds take the same way.
    const picture = Buffer.from(await (await fetch(address)).arrayBuffer());
    const taskId = `image-task-${crypto.randomUUID()}`;
    // The stored path and the returned address must agree, because the results route looks files
    // up by the request's path.
    const publish = (name: string, bytes: Buffer) => {
      files.set(`/dev/image-results/${taskId}/${name}`, bytes);
      return `http://${headers.host}/dev/image-results/${taskId}/${name}`;
    };
    // The real work happens at once and its result waits in the task until finish(). A picture
    // that can't be decoded is refused here, so no task is created for it.
    const result = await MODELS[modelKey]!(picture, publish, request).catch(() => undefined);
    if (!result) return refused(400, '无法识别的图片');
    const times = { createdAt: Date.now(), expiresAt: Date.now() + KEPT_MS };
    const task: Task = {
      taskId,
      modelKey,
      status: 'processing',
      sourceName: request.sourceName,
      assetPaths: [],
      result,
      ...times,
    };
    tasks.set(taskId, task);
    // The short delay lets a client see the task running first. The timer doesn't hold the process
    // open.
    setTimeout(() => finish(task), WORKING_MS).unref();
    return { body: { taskId } };
  }

  function status({ query: { taskId = '' } }: ApiCall): Answer {
    const task = tasks.get(taskId);
    if (!task) return refused(404, '任务不存在');
    if (task.status === 'processing') return { body: { status: 'RUNNING', stage: 'processing', progress: '40%' } };
    if (task.status === 'failed') return { body: { status: 'FAILURE', error: FAILURE } };
    // The result's fields are spread into the answer itself, so their names depend on the model.
    return { body: { status: 'SUCCESS', stage: stageOf(task), expiresAt: task.expiresAt, ...task.result } };
  }

  const costs = { [DECOMPOSE]: 12, [EXTRACT]: 5, [REPLACE]: 3 };
  return {
    ...Object.fromEntries(Object.keys(MODELS).map((key) => [`POST ${TASKS}/${key}`, submit])),
    ...Object.fromEntries(Object.keys(MODELS).map((key) => [`GET ${TASKS}/${key}`, status])),
    [`GET ${TASKS}/pricing`]: () => ({
      body: { items: Object.entries(costs).map(([modelKey, displayCost]) => ({ modelKey, displayCost })) },
    }),
    // Lists the decomposition tasks in any state, delivered and failed ones included. Layers are
    // shown only after success.
    [`GET ${TASKS}/${DECOMPOSE}/pending`]: () => {
      const items = [...tasks.values()]
        .filter(({ modelKey }) => modelKey === DECOMPOSE)
        .map((task) => {
          const layerImages = task.status === 'succeeded' ? task.result.layerImages : [];
          return { ...task, result: undefined, stage: stageOf(task), layerImages };
        });
      return { body: { success: true, items } };
    },
    [`POST ${TASKS}/${DECOMPOSE}/claim`]: ({ json }) => {
      const { taskId, assetPaths } = json as Pick<Task, 'taskId' | 'assetPaths'>;
      const task = tasks.get(taskId);
      // A later claim replaces the earlier paths.
      if (task) task.assetPaths = assetPaths;
      return task ? { body: { success: true } } : refused(404, '任务不存在');
    },
    'POST /api/tools/report-error': () => ({ body: { success: true } }),
    // Not below "/api/", where the page would get them as text.
    'GET /dev/image-results/*': ({ path }) => {
      // Two cuts and the background make pictures 0 to 2, so "2.png" is the last. The mode is read
      // at each request, so older tasks are affected too.
      const body = mode === 'missing-layer' && path.endsWith('/2.png') ? undefined : files.get(path);
      const type = path.endsWith('.json') ? 'application/json' : 'image/png';
      // The header goes out with a 404 as well, so a page from another origin can read the
      // failure.
      return { status: body ? 200 : 404, headers: { ...FOR_EVERY_PAGE, 'content-type': type }, body: body ?? '' };
    },
    'POST /dev/image-tasks': ({ json }) => {
      ({ mode } = json as { mode: ImageTaskMode });
      // The new mode is already set here. Tasks still processing end right away, even before their
      // delay is over, unless the mode is "slow".
      tasks.forEach(finish);
      return { body: { success: true } };
    },
  };
}

const stageOf = ({ assetPaths, status }: Task) => (assetPaths.length > 0 ? 'delivered' : status);

type Publish = (name: string, bytes: Buffer) => string;

/** The background, greyed where the pieces were, and then the pieces. */
async function cutUp(picture: Buffer, cuts: readonly Cut[], publish: Publish) {
  const { width, height } = await sharp(picture).metadata();
  // sharp needs whole pixels, hence the rounding. In a 200 by 100 picture the cut [0.1, 0.2, 0.25,
  // 0.3] becomes left 20, top 20, width 50, height 30.
  const boxes = cuts.map(([x, y, across, down]) => ({
    left: Math.round(x * width),
    top: Math.round(y * height),
    width: Math.round(across * width),
    height: Math.round(down * height),
  }));
  const patches = boxes.map(({ left, top, ...size }) => ({
    left,
    top,
    input: { create: { ...size, channels: 3 as const, background: '#808080' } },
  }));
  // The background takes index 0, so the piece at index n belongs to boxes[n - 1].
  const pictures = [sharp(picture).composite(patches), ...boxes.map((box) => sharp(picture).extract(box))];
  // Promise.all keeps the order of its input, whichever picture is encoded first.
  const urls = await Promise.all(
    pictures.map(async (each, index) => publish(`${index}.png`, await each.png().toBuffer())),
  );
  return { urls, boxes };
}

const MODELS: Record<string, (picture: Buffer, publish: Publish, request: Request) => Promise<Task['result']>> = {
  /** Only the first element comes with its box: the other has to be searched for. */
  async [DECOMPOSE](picture, publish) {
    const { urls, boxes } = await cutUp(picture, ELEMENT_CUTS, publish);
    const { left: x, top: y, ...size } = boxes[0]!;
    // Layer 0 is the background; layer 1 is the first piece and gets boxes[0].
    const layers = urls.map((url, zIndex) => ({ url, zIndex, ...(zIndex === 1 && { bbox: { x, y, ...size } }) }));
    return { layerImages: urls, layers };
  },
  async [EXTRACT](picture, publish) {
    const { urls, boxes } = await cutUp(picture, TEXT_CUTS, publish);
    const regions = boxes.map((box, index) => ({ ...box, text: `第 ${index + 1} 行` }));
    // The addresses run backwards, with the background after the pieces, and the text regions come
    // last: 2.png, 1.png, 0.png, ocr.json.
    return { resultUrls: [...urls.toReversed(), publish('ocr.json', Buffer.from(JSON.stringify(regions)))] };
  },
  async [REPLACE](picture, publish) {
    // Inverting the colours makes the result visibly different, while alpha: false leaves
    // transparency alone.
    return { url: publish('replaced.png', await sharp(picture).negate({ alpha: false }).png().toBuffer()) };
  },
};
