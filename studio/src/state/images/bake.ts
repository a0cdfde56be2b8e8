/** Turns a picture and its adjustments into pixels: the one road for the preview, a save and the tool operations. */
import { nextTask } from '#studio/platform/nextTask.ts';
import {
  type AdjustSettings,
  buildCssFilter,
  type FilterKey,
  isOnItsSide,
  needsTonePass,
  type TransformSettings,
} from './adjustments.ts';
import { bakeFailure, createPen, encodeCanvas, type Pen, type Picture, readPixels } from './pictures.ts';
import { applyGrain, applyTone, sharpenImageData } from './pixelPasses.ts';

const JPEG_QUALITY = 0.92;

export interface Effects {
  adjust: AdjustSettings;
  filterPreset: FilterKey;
  transform: TransformSettings;
  /** Only the layers are drawn, over transparency. */
  bgHidden?: boolean;
}

interface BakeOptions {
  drawLayers?: (pen: Pen) => Promise<void>;
  /** An abandoned bake fails, so that nothing half done is taken for the result. */
  signal?: AbortSignal;
}

/** A JPEG when every pixel is opaque, else a PNG. */
export async function bakeEffects(picture: Picture, effects: Effects, options: BakeOptions = {}): Promise<Blob> {
  const { drawLayers, signal } = options;
  const pen = await drawEffects(picture, effects, signal);
  await drawLayers?.(pen);
  const isOpaque = !effects.bgHidden && !canvasHasTransparentPixels(pen);
  const blob = await encodeCanvas(pen.canvas, isOpaque ? 'image/jpeg' : 'image/png', JPEG_QUALITY).catch(() =>
    encodeCanvas(pen.canvas),
  );
  signal?.throwIfAborted();
  return blob;
}

/** The base image alone. The page can answer the author between the passes. */
export async function drawEffects(picture: Picture, effects: Effects, signal?: AbortSignal): Promise<Pen> {
  const pen = isOnItsSide(effects.transform)
    ? createPen(picture.height, picture.width)
    : createPen(picture.width, picture.height);

  for (const { isWanted, run, failure } of effects.bgHidden ? [] : passesOf(picture, effects)) {
    if (!isWanted) continue;
    await nextTask();
    signal?.throwIfAborted();
    try {
      run(pen);
    } catch (error) {
      throw failure ? bakeFailure(...failure, error) : error;
    }
  }
  return pen;
}

interface Pass {
  isWanted: boolean;
  run: (pen: Pen) => void;
  failure?: [key: string, text: string];
}

function passesOf(picture: Picture, effects: Effects): Pass[] {
  const { adjust } = effects;
  let blurred: Uint8ClampedArray | undefined;
  return [
    { isWanted: true, run: (pen) => drawBase(pen, picture, effects) },
    {
      isWanted: adjust.sharpen > 0,
      run: onPixels(({ data, width, height }) => sharpenImageData(data, width, height, adjust.sharpen / 100)),
      failure: ['sharpenFailed', '锐化处理失败，请重试'],
    },
    {
      isWanted: adjust.pixelate > 0,
      run: (pen) => pixelate(pen, adjust.pixelate),
      failure: ['pixelateFailed', '像素化处理失败，请重试'],
    },
    {
      isWanted: adjust.clarity !== 0,
      run: (pen) => void (blurred = blurredCopy(pen.canvas)),
      failure: ['clarityFailed', '清晰度处理失败，请重试'],
    },
    {
      isWanted: needsTonePass(adjust),
      run: onPixels(({ data }) => applyTone(data, adjust, blurred)),
      failure: ['adjustFailed', '调色处理失败，请重试'],
    },
    {
      isWanted: adjust.grain > 0,
      run: onPixels(({ data, width, height }) => applyGrain(data, width, height, adjust.grain)),
      failure: ['grainFailed', '颗粒效果处理失败，请重试'],
    },
    { isWanted: adjust.vignette > 0, run: (pen) => darkenCorners(pen, adjust.vignette / 100) },
  ];
}

const onPixels = (change: (pixels: ImageData) => void) => (pen: Pen) => {
  const pixels = readPixels(pen);
  change(pixels);
  pen.putImageData(pixels, 0, 0);
};

function drawBase(pen: Pen, picture: Picture, { adjust, filterPreset, transform }: Effects): void {
  const { width, height } = picture;
  pen.save();
  pen.filter = buildCssFilter(adjust, filterPreset) || 'none';
  // A matrix turns by exact quarters; `rotate` is a hair off, which would make the rim translucent.
  const centred = new DOMMatrix().translate(pen.canvas.width / 2, pen.canvas.height / 2);
  pen.setTransform(centred.rotate(transform.rotation).scale(transform.flipH ? -1 : 1, transform.flipV ? -1 : 1));
  pen.drawImage(picture, -width / 2, -height / 2, width, height);
  pen.restore();
}

function pixelate(pen: Pen, strength: number): void {
  const { width, height } = pen.canvas;
  const block = Math.max(2, Math.round(1 + 0.3 * strength));
  const small = createPen(Math.max(1, Math.floor(width / block)), Math.max(1, Math.floor(height / block)));
  small.imageSmoothingEnabled = false;
  small.drawImage(pen.canvas, 0, 0, small.canvas.width, small.canvas.height);
  pen.clearRect(0, 0, width, height);
  pen.imageSmoothingEnabled = false;
  pen.drawImage(small.canvas, 0, 0, width, height);
  pen.imageSmoothingEnabled = true;
}

function blurredCopy(canvas: HTMLCanvasElement): Uint8ClampedArray {
  const copy = createPen(canvas.width, canvas.height);
  copy.filter = `blur(${Math.max(2, Math.round(0.012 * Math.min(canvas.width, canvas.height)))}px)`;
  copy.drawImage(canvas, 0, 0);
  return readPixels(copy).data;
}

function darkenCorners(pen: Pen, strength: number): void {
  const { width, height } = pen.canvas;
  const [x, y] = [width / 2, height / 2];
  const clear = Math.max(1, Math.min(width, height) * (0.45 - 0.15 * strength));
  const shade = pen.createRadialGradient(x, y, clear, x, y, Math.hypot(x, y));
  shade.addColorStop(0, 'rgba(0,0,0,0)');
  shade.addColorStop(1, `rgba(0,0,0,${(0.85 * strength).toFixed(3)})`);
  pen.fillStyle = shade;
  pen.fillRect(0, 0, width, height);
}

/** Pixels that can't be read count as opaque: encoding the picture then reports the cause. */
function canvasHasTransparentPixels(pen: Pen): boolean {
  try {
    const { data } = readPixels(pen);
    for (let at = 3; at < data.length; at += 4) if (data[at]! < 255) return true;
    return false;
  } catch {
    return false;
  }
}
