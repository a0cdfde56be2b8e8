/** Places separated layers by the backend's box, else where their pixels match the picture, else in a grid. */
import { drawAtSize, loadCanvasImage, loadImageSize, readPixels } from '../pictures.ts';
import type { AiLayerResult } from './decompose.ts';

const SEARCH_WIDTH = 256;
const MAX_SAMPLES = 256;
/** The largest mean difference of a colour channel that still counts as a match. */
const SCORE_THRESHOLD = 40;
const MIN_NEEDLE_EDGE = 4;

/** A layer's centre in percent of the background. */
interface Centre {
  xPct: number;
  yPct: number;
}

export interface PlacedAiLayer extends Centre {
  url: string;
  isBase: boolean;
  aspect: number;
  widthPct: number;
}

/** Returns the layers with their places and sizes. `urls` are the addresses at which the layers can be read now. */
export async function placeAiLayers(urls: readonly string[], result: AiLayerResult, sourceImage: string) {
  const sizes = await Promise.all(urls.map(loadImageSize));
  const base = sizes[0] ?? { width: 1, height: 1 };
  const unplaced: PlacedAiLayer[] = [];
  const layers = urls.map((url, index): PlacedAiLayer => {
    const size = sizes[index];
    const widthPct = Math.min(100, ((size ?? base).width / base.width) * 100);
    const layer = {
      url,
      isBase: index === 0,
      aspect: size ? size.width / size.height : 1,
      xPct: 50,
      yPct: 50,
      widthPct,
    };
    const box = sizes[0] && result.boxes.get(result.layerImages[index]!);
    if (layer.isBase) return layer;
    if (!box) {
      unplaced.push(layer);
      return layer;
    }
    return {
      ...layer,
      xPct: ((box.x + box.width / 2) / base.width) * 100,
      yPct: ((box.y + box.height / 2) / base.height) * 100,
      widthPct: Math.min(100, (box.width / base.width) * 100),
    };
  });
  const centres = await locateAiLayers(sourceImage, unplaced);
  unplaced.forEach((layer, index) => Object.assign(layer, centres[index]));
  return { layers, base };
}

async function locateAiLayers(sourceImage: string, layers: readonly PlacedAiLayer[]): Promise<Centre[]> {
  if (layers.length === 0) return [];
  const source = loadCanvasImage(sourceImage).then((image) =>
    readPixels(drawAtSize(image, SEARCH_WIDTH, (SEARCH_WIDTH * image.height) / image.width)),
  );
  // A layer whose picture can't be read counts as not found.
  const found = await Promise.allSettled(layers.map(async (layer) => search(await source, layer)));
  return found.map(
    (outcome, index) => (outcome.status === 'fulfilled' && outcome.value) || gridFallbackPosition(index, layers.length),
  );
}

async function search(source: ImageData, { url, widthPct, aspect }: PlacedAiLayer): Promise<Centre | undefined> {
  const width = (widthPct / 100) * source.width;
  if (Math.min(width, width / aspect) < MIN_NEEDLE_EDGE) return undefined;
  const element = readPixels(drawAtSize(await loadCanvasImage(url), width, width / aspect));
  const best = findBestOffset(source, element);
  if (!best || best.score > SCORE_THRESHOLD) return undefined;
  return {
    xPct: ((best.x + element.width / 2) / source.width) * 100,
    yPct: ((best.y + element.height / 2) / source.height) * 100,
  };
}

/** Compares some of the element's opaque pixels with the picture at every offset. The first of equal matches wins. */
function findBestOffset(source: ImageData, element: ImageData) {
  const step = Math.max(1, Math.ceil(Math.sqrt((element.width * element.height) / MAX_SAMPLES)));
  const samples: { own: number; inSource: number }[] = [];
  for (let y = 0; y < element.height; y += step) {
    for (let x = 0; x < element.width; x += step) {
      const own = (y * element.width + x) * 4;
      if (element.data[own + 3]! >= 128) samples.push({ own, inSource: (y * source.width + x) * 4 });
    }
  }
  if (samples.length === 0) return undefined;

  const [wanted, there] = [element.data, source.data];
  let best = { x: 0, y: 0, sum: Infinity };
  for (let y = 0; y <= source.height - element.height; y++) {
    for (let x = 0; x <= source.width - element.width; x++) {
      const origin = (y * source.width + x) * 4;
      let sum = 0;
      for (const { own, inSource } of samples) {
        for (let c = 0; c < 3; c++) sum += Math.abs(wanted[own + c]! - there[origin + inSource + c]!);
        if (sum >= best.sum) break;
      }
      if (sum < best.sum) best = { x, y, sum };
    }
  }
  return { ...best, score: best.sum / (samples.length * 3) };
}

function gridFallbackPosition(index: number, total: number): Centre {
  const columns = Math.ceil(Math.sqrt(total));
  const rows = Math.ceil(total / columns);
  return {
    xPct: (((index % columns) + 0.5) / columns) * 100,
    yPct: ((Math.floor(index / columns) + 0.5) / rows) * 100,
  };
}
