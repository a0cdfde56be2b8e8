/** Draws a picture with its adjustments: the shared code of the preview, of saving and of the tool operations. */
import { nextTask } from '#studio/platform/nextTask.ts';
import {
  type AdjustSettings,
  blurRadiusOf,
  buildCssFilter,
  type FilterKey,
  isOnItsSide,
  lengthUnitOf,
  needsTonePass,
  type TransformSettings,
} from './adjustments.ts';
import { bakeFailure, createPen, drawAtSize, encodeCanvas, type Pen, type Picture, readPixels } from './pictures.ts';
import { applyGrain, applyTone, sharpenImageData } from './pixelPasses.ts';

export interface Effects {
  adjust: AdjustSettings;
  filterPreset: FilterKey;
  transform: TransformSettings;
  /** Hides the base image: only the layers are drawn, over transparency. */
  bgHidden?: boolean;
}

interface DrawOptions {
  /** Needed if the picture is only a part of the opened one, since the unit comes from the whole picture. */
  lengthUnit?: number;
  /** An aborted bake throws an error, so that no unfinished picture is used. */
  signal?: AbortSignal;
}

interface BakeOptions extends DrawOptions {
  /** The opened file's format. The result keeps it if possible; a JPEG with transparent pixels is saved as PNG. */
  type: string;
  drawLayers?: (pen: Pen) => Promise<void>;
}

export async function bakeEffects(picture: Picture, effects: Effects, options: BakeOptions): Promise<Blob> {
  const { type, drawLayers, signal } = options;
  const pen = await drawEffects(picture, effects, options);
  await drawLayers?.(pen);
  const isLost = type === 'image/jpeg' && canvasHasTransparentPixels(pen);
  const blob = await encodeCanvas(pen.canvas, isLost ? 'image/png' : type).catch(() => encodeCanvas(pen.canvas));
  signal?.throwIfAborted();
  return blob;
}

/** Draws the base image without the layers. The page can handle input between the passes. */
export async function drawEffects(picture: Picture, effects: Effects, options: DrawOptions = {}): Promise<Pen> {
  const { lengthUnit = lengthUnitOf(picture), signal } = options;
  const pen = isOnItsSide(effects.transform)
    ? createPen(picture.height, picture.width)
    : createPen(picture.width, picture.height);

  for (const { isWanted, run, failure } of effects.bgHidden ? [] : passesOf(picture, effects, lengthUnit)) {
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

function passesOf(picture: Picture, effects: Effects, lengthUnit: number): Pass[] {
  const { adjust } = effects;
  let blurred: Uint8ClampedArray | undefined;
  return [
    { isWanted: true, run: (pen) => drawBase(pen, picture, effects) },
    {
      isWanted: adjust.blur > 0,
      run: (pen) => replace(pen, blurredCopy(pen.canvas, blurRadiusOf(adjust, lengthUnit))),
    },
    {
      isWanted: adjust.sharpen > 0,
      run: (pen) => {
        // In small pictures the radius must still reach the neighbouring pixels.
        const around = readPixels(blurredCopy(pen.canvas, 0.7 * Math.max(1, lengthUnit)));
        onPixels(({ data }) => sharpenImageData(data, around.data, adjust.sharpen / 100))(pen);
      },
      failure: ['sharpenFailed', '锐化处理失败，请重试'],
    },
    {
      isWanted: adjust.pixelate > 0,
      run: (pen) => pixelate(pen, adjust.pixelate, lengthUnit),
      failure: ['pixelateFailed', '像素化处理失败，请重试'],
    },
    {
      isWanted: adjust.clarity !== 0,
      run: (pen) => {
        const radius = Math.max(2, Math.round(0.012 * Math.min(pen.canvas.width, pen.canvas.height)));
        blurred = readPixels(blurredCopy(pen.canvas, radius)).data;
      },
      failure: ['clarityFailed', '清晰度处理失败，请重试'],
    },
    {
      isWanted: needsTonePass(adjust),
      run: onPixels(({ data }) => applyTone(data, adjust, blurred)),
      failure: ['adjustFailed', '调色处理失败，请重试'],
    },
    {
      isWanted: adjust.grain > 0,
      run: onPixels((pixels) => applyGrain(pixels, adjust.grain, lengthUnit)),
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
  // A matrix turns by exactly 90°. The canvas's own `rotate` is slightly off, which would make edges translucent.
  const centred = new DOMMatrix().translate(pen.canvas.width / 2, pen.canvas.height / 2);
  pen.setTransform(centred.rotate(transform.rotation).scale(transform.flipH ? -1 : 1, transform.flipV ? -1 : 1));
  pen.drawImage(picture, -width / 2, -height / 2, width, height);
  pen.restore();
}

function replace(pen: Pen, { canvas }: Pen): void {
  const { width, height } = pen.canvas;
  pen.clearRect(0, 0, width, height);
  pen.drawImage(canvas, 0, 0, width, height);
}

function pixelate(pen: Pen, strength: number, lengthUnit: number): void {
  const { width, height } = pen.canvas;
  // The longer side has a whole number of blocks, so that they are in the same places at every size.
  // In small pictures they keep their size in pixels, to hide as much as in large ones.
  const block = (1000 * Math.max(1, lengthUnit)) / Math.round(1000 / (1 + 0.3 * strength));
  const small = drawAtSize(pen.canvas, Math.min(width, width / block), Math.min(height, height / block));
  pen.imageSmoothingEnabled = false;
  replace(pen, small);
  pen.imageSmoothingEnabled = true;
}

/** Returns a blurred copy. The edge pixels are repeated around it first, else its edges would become translucent. */
function blurredCopy(canvas: HTMLCanvasElement, radius: number): Pen {
  const { width, height } = canvas;
  const room = Math.ceil(3 * radius);
  const wide = createPen(width + 2 * room, height + 2 * room);
  const across = wide.canvas.width;
  wide.imageSmoothingEnabled = false;
  wide.drawImage(canvas, room, room);
  wide.drawImage(canvas, 0, 0, 1, height, 0, room, room, height);
  wide.drawImage(canvas, width - 1, 0, 1, height, room + width, room, room, height);
  wide.drawImage(wide.canvas, 0, room, across, 1, 0, 0, across, room);
  wide.drawImage(wide.canvas, 0, room + height - 1, across, 1, 0, room + height, across, room);
  const copy = createPen(width, height);
  copy.filter = `blur(${radius}px)`;
  copy.drawImage(wide.canvas, -room, -room);
  return copy;
}

function darkenCorners(pen: Pen, strength: number): void {
  const { width, height } = pen.canvas;
  const [x, y] = [width / 2, height / 2];
  const clear = Math.max(1, Math.min(width, height) * (0.45 - 0.15 * strength));
  const shade = pen.createRadialGradient(x, y, clear, x, y, Math.hypot(x, y));
  shade.addColorStop(0, 'rgba(0,0,0,0)');
  shade.addColorStop(1, `rgba(0,0,0,${(0.85 * strength).toFixed(3)})`);
  // Transparent pixels stay transparent.
  pen.globalCompositeOperation = 'source-atop';
  pen.fillStyle = shade;
  pen.fillRect(0, 0, width, height);
  pen.globalCompositeOperation = 'source-over';
}

/** Whether a canvas has transparent pixels. Unreadable pixels count as opaque: encoding then reports the cause. */
function canvasHasTransparentPixels(pen: Pen): boolean {
  try {
    const { data } = readPixels(pen);
    for (let at = 3; at < data.length; at += 4) if (data[at]! < 255) return true;
    return false;
  } catch {
    return false;
  }
}
