/**
 * Adds the images to a model request, within the limits. Only an image that the author named for the running task can
 * fail the request. Any other is left out with a note, or one old screenshot would fail every later request too.
 */
import {
  decodeAgentImage,
  encodeAgentImage,
  isVisionImagePath,
  MAX_IMAGE_BYTES,
  MAX_IMAGE_COUNT,
  MAX_IMAGE_TOTAL_BYTES,
} from '#studio/core-api/imageCodec.ts';
import { translate } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';
import { getLruEntry, setLruEntry } from '#studio/platform/lru.ts';
import { createStudioFsBridge } from '#studio/state/operations/projectFiles.ts';
import { SUMMARIZATION_PROMPT, WORKSPACE_HEADING } from '../context/compaction.ts';
import { durableImageMessages } from '../conversations/redaction.ts';
import type { AgentChatMessage } from '../loop/messages.ts';
import { cachedImageInput, imageCapabilityCopy, requireImageModel } from '../models/imageInput.ts';
import type { LlmOptions } from '../models/request.ts';
import { agentImageRefs } from './mentions.ts';

const ENCODE_CACHE_MAX = 16;
/** The least room that a large image needs in a request: shrunk further, it would show the model little. */
const READABLE_BYTES = 256 * 1024;
const HISTORY_IMAGE_OMITTED_NOTE = '[历史截图超出单请求 8 张上限，此图已省略；如仍需查看请重新截图。]';
/** The headings under which the studio adds context to a prompt. Images named under them aren't the author's choice. */
const ADDED_CONTEXT = new RegExp(`${WORKSPACE_HEADING}|【用户通过 @ 显式引入的资产上下文】`);

type Bytes = Uint8Array<ArrayBuffer>;

const tooMany = () => translate('agent.picture.too_many', '完整请求最多 8 张图片，请减少图片。');

interface EncodedImage {
  ref: string;
  url: string;
  bytes: number;
}

/** An image of a message, while the request is prepared. */
interface Slot {
  message: AgentChatMessage;
  url?: string;
  path?: string;
  isRequired: boolean;
  source?: { key: string; bytes: Bytes };
  encoded?: EncodedImage;
  /** The note that replaces the image when it is left out. */
  note?: string;
}

const encodeCache = new Map<string, EncodedImage>();

const sha256Hex = async (bytes: Bytes) =>
  [...new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))]
    .map((n) => n.toString(16).padStart(2, '0'))
    .join('');

function slotsOf(message: AgentChatMessage): Slot[] {
  if (message.role !== 'user') return [];
  // A tool's image may come with a mention of its saved file. The file is skipped, or the image would be sent twice.
  if (message.images?.length) return message.images.map(({ url }) => ({ message, url, isRequired: false }));
  const refs = agentImageRefs(message.content.split(ADDED_CONTEXT, 1)[0]!);
  return refs.map(({ relativePath: path }) => ({ message, path, isRequired: message.fromAuthor === true }));
}

const noRoom = () => translate('agent.picture.no_room', '完整请求图片合计超过 6 MiB，请减少图片或新建对话。');

const wrongKind = () => translate('agent.picture.kind', '图片仅支持 PNG、JPEG、WebP；请先转换 SVG 等格式。');

async function readSource({ url, path = '' }: Slot, projectRoot: string | undefined): Promise<Slot['source']> {
  if (url) return { key: url, bytes: decodeAgentImage(url) };
  if (!projectRoot) {
    throw new Error(translate('agent.picture.no_project', '读取图片需要打开原工程，未发送图片。'));
  }
  if (/^\/|:|(?:^|\/)\.\.?(?:\/|$)/.test(path)) {
    throw new Error(translate('agent.picture.outside', '图片引用必须是工程内相对路径。'));
  }
  if (!isVisionImagePath(path)) throw new Error(wrongKind());
  const file = await createStudioFsBridge(projectRoot).readBinaryFileIfExists(path);
  if (!file) throw new Error(translate('agent.picture.missing', '工程图片不存在或无法读取：{path}', { path }));
  const bytes = new Uint8Array(file);
  return { key: await sha256Hex(bytes), bytes };
}

async function cachedAgentImage({ source, path }: Slot, budget: number): Promise<EncodedImage> {
  const { key, bytes } = source!;
  const cached = getLruEntry(encodeCache, key);
  if (cached) return cached;
  const url = await encodeAgentImage(bytes, budget).catch((error: unknown) => {
    throw path
      ? new Error(translate('common.labelled', '{label}：{value}', { label: path, value: errorText(error) }))
      : error;
  });
  const sent = decodeAgentImage(url);
  const encoded = { ref: await sha256Hex(sent), url, bytes: sent.length };
  setLruEntry(encodeCache, key, encoded, ENCODE_CACHE_MAX);
  return encoded;
}

export async function prepareAgentImageMessages(
  messages: readonly AgentChatMessage[],
  { textOnly, modelKey, imageHost }: Pick<LlmOptions, 'textOnly' | 'modelKey' | 'imageHost'>,
  signal: AbortSignal,
  isLocal: boolean,
): Promise<readonly AgentChatMessage[]> {
  signal.throwIfAborted();
  if (textOnly || messages[0]?.content === SUMMARIZATION_PROMPT) return durableImageMessages(messages);
  const slots = messages.flatMap(slotsOf);
  if (slots.length === 0) return messages;

  // The author's newest message with images keeps all of them. If there are too many, the oldest others are left out.
  const newest = slots.findLast(({ isRequired }) => isRequired)?.message;
  const others = slots.filter(({ message }) => message !== newest);
  if (slots.length - others.length > MAX_IMAGE_COUNT) throw new Error(tooMany());
  for (const slot of others.slice(0, Math.max(0, slots.length - MAX_IMAGE_COUNT)))
    slot.note = HISTORY_IMAGE_OMITTED_NOTE;

  const kept = () => slots.filter(({ note }) => !note);
  const forEachKept = async (step: (slot: Slot) => Promise<unknown>) => {
    const newestFirst = kept().toReversed();
    for (const slot of newestFirst.toSorted((a, b) => Number(b.isRequired) - Number(a.isRequired))) {
      await step(slot).catch((error: unknown) => {
        if (slot.isRequired) throw error;
        slot.note = `[图片未发送：${errorText(error)}]`;
      });
      signal.throwIfAborted();
    }
  };
  const check = isLocal
    ? Promise.reject(new Error(imageCapabilityCopy('unknown').tooltip))
    : requireImageModel(modelKey, signal);
  await forEachKept(() => check);
  await forEachKept(async (slot) => (slot.source = await readSource(slot, imageHost?.projectRoot)));

  let room = MAX_IMAGE_TOTAL_BYTES;
  await forEachKept(async ({ source }) => {
    const needed = encodeCache.get(source!.key)?.bytes ?? Math.min(source!.bytes.length, READABLE_BYTES);
    if (needed > room) throw new Error(noRoom());
    room -= needed;
  });

  // Cached images keep their size; only new ones shrink.
  const sizes = kept().map(({ source }) => encodeCache.get(source!.key)?.bytes ?? 0);
  const left = MAX_IMAGE_TOTAL_BYTES - sizes.reduce((sum, size) => sum + size, 0);
  const budget = Math.min(MAX_IMAGE_BYTES, Math.floor(left / sizes.filter((size) => size === 0).length));
  await forEachKept(async (slot) => (slot.encoded = await cachedAgentImage(slot, budget)));

  return messages.map((message) => {
    const own = slots.filter((slot) => slot.message === message);
    if (own.length === 0) return message;
    const images = own.flatMap(({ encoded }) => (encoded ? [{ url: encoded.url, ref: encoded.ref }] : []));
    const content = [message.content, ...new Set(own.flatMap(({ note }) => note ?? []))].join('\n');
    return { ...message, content, images: images.length > 0 ? images : undefined };
  });
}

/** Tells why the images in a text keep it out of a running task's queue; null when the text can be queued. */
export function steeringImageError(text: string, modelKey: string | undefined, isLocal: boolean): string | null {
  const refs = agentImageRefs(text);
  if (refs.length === 0) return null;
  const state = isLocal ? 'unknown' : cachedImageInput(modelKey);
  if (state !== 'supported') return imageCapabilityCopy(state).tooltip;
  if (refs.length > MAX_IMAGE_COUNT) return tooMany();
  return refs.every(({ relativePath }) => isVisionImagePath(relativePath)) ? null : wrongKind();
}
