/** The backend's two text tools: one extracts text from a picture, the other redraws a layer with new text. */
import { translate } from '#studio/i18n/language.tsx';
import { fetchLayer } from '#studio/state/images/ai/delivery.ts';
import {
  type Fields,
  fetchResult,
  pollIntervalMs,
  pollTask,
  submitTask,
  type TaskKind,
  textOf,
  textsOf,
} from '#studio/state/images/ai/taskClient.ts';
import { fileNameOf } from '#studio/state/files/assetKinds.ts';
import { loadBlobImage, type Size } from '#studio/state/images/pictures.ts';
import { isWebUrl, readImageAsDataUrl, readImageBlob } from '#studio/state/images/projectImages.ts';
import type { ImageEditor, ImageFile } from '../core/ImageEditor.ts';
import { parseOcrBoxes } from './ocrBoxes.ts';

export const TEXT_EXTRACT_MODEL_KEY = '2089183443270852609';
export const TEXT_REPLACE_MODEL_KEY = '2089186121103273986';

const text = (key: string, fallback: string) => translate(`canvas.image_node.ai_task.${key}`, fallback);

const EXTRACT: TaskKind = {
  modelKey: TEXT_EXTRACT_MODEL_KEY,
  // A function, so the text is looked up when the name is needed and not once when the module
  // loads.
  name: () => text('extract', '文字提取'),
  pauseMs: pollIntervalMs,
};
const REPLACE: TaskKind = {
  modelKey: TEXT_REPLACE_MODEL_KEY,
  name: () => text('replace', '修改文字'),
  pauseMs: (polls) => pollIntervalMs(polls, 8000),
};

/**
 * The ending must be followed by a query or by the end of the address: `ocr.JSON?v=1` matches,
 * `ocr.json.png` doesn't.
 */
const OCR_FILE_PATTERN = /\.(?:json|txt|bin)(?:\?|$)/i;

type OnProgress = (progress: string) => void;

interface Measured {
  url: string;
  size: Size;
}

/** The name of the project's folder. */
export const projectIdOf = ({ projectRoot }: ImageFile): string => fileNameOf(projectRoot.replace(/[\\/]+$/, ''));

/**
 * A web picture is sent as its address and any other as a data URL, both in the field
 * `imageDataUrl`. The wordings are only given for a replacement.
 */
async function submit(kind: TaskKind, { file }: ImageEditor, image: string, wordings?: Fields): Promise<string> {
  const imageDataUrl = isWebUrl(image) ? stripBypassCacheParam(image) : await readImageAsDataUrl(image);
  return submitTask(kind, { projectId: projectIdOf(file), targetNodeId: file.relativePath, imageDataUrl, ...wordings });
}

function stripBypassCacheParam(address: string): string {
  const url = new URL(address);
  // Without a `t` the query isn't touched, since rewriting it may change its encoding and break its signature.
  if (url.searchParams.has('t')) url.searchParams.delete('t');
  return url.href;
}

/**
 * Empty progress isn't passed on. In a replacement it would delete the layer's entry in
 * `replacingProgress`, which also keeps a second run from starting.
 */
const follow = (kind: TaskKind, { signal }: ImageEditor, taskId: string, onProgress: OnProgress) =>
  pollTask(kind, taskId, { signal, onStatus: ({ progress }) => textOf(progress) && onProgress(progress as string) });

export const submitTextExtract = (editor: ImageEditor, image: string): Promise<string> =>
  submit(EXTRACT, editor, image);

/**
 * Sorts the result addresses into pictures and a file of text boxes. A picture that can't be
 * loaded is left out and its error returned as `loss`, so the caller decides whether the rest is
 * enough.
 */
export async function pollTextExtract(editor: ImageEditor, taskId: string, onProgress: OnProgress) {
  const { resultUrls, url } = await follow(EXTRACT, editor, taskId, onProgress);
  const urls = textsOf(Array.isArray(resultUrls) ? resultUrls : [url]);
  const ocrFile = urls.find((address) => OCR_FILE_PATTERN.test(address));
  // A failed download only costs the boxes, so it doesn't end the extraction.
  const written = ocrFile && (await readImageBlob(ocrFile, undefined, fetchResult).catch(() => undefined));
  // `allSettled` keeps the pictures that did load, in their order. `map` also hands `measured` the
  // index, counted without the text files, so that an error can tell which picture is lost.
  const images = await Promise.allSettled(urls.filter((address) => !OCR_FILE_PATTERN.test(address)).map(measured));
  return {
    images: images.flatMap((image) => (image.status === 'fulfilled' ? image.value : [])),
    boxes: written ? parseOcrBoxes(await written.text()) : [],
    /** The error of the first picture that couldn't be loaded. */
    loss: images.find((image) => image.status === 'rejected')?.reason as unknown,
  };
}

/** Loads a result to measure it. Rejects if it can't be loaded, since the layer would be blank. */
async function measured(url: string, index = 0): Promise<Measured> {
  const { width, height } = await loadBlobImage(await fetchLayer(url, index));
  // The download only serves to measure the picture. The result keeps the address it came from.
  return { url, size: { width, height } };
}

export async function runTextReplace(
  editor: ImageEditor,
  image: string,
  wordings: { originalText: string; replacementText: string },
  onProgress: OnProgress,
): Promise<Measured> {
  const { url, resultUrls } = await follow(REPLACE, editor, await submit(REPLACE, editor, image, wordings), onProgress);
  // Here the single `url` comes first and the list is the fallback, the other way round than in
  // `pollTextExtract`.
  const result = textOf(url) ?? textsOf(resultUrls)[0];
  if (!result) throw new Error(text('no_picture', '未获取到修改后的文字图像结果'));
  return measured(result);
}
