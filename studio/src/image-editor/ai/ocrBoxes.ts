/** Reads the boxes around recognised text, in the different formats of text recognition services. */
import { isPlainObject } from '#schema';

/** A box in pixels of the picture that was sent, from its top left corner to its bottom right one. */
export interface OcrBox extends Record<'x1' | 'y1' | 'x2' | 'y2', number> {
  text?: string | undefined;
}

/** Returns no boxes if the file can't be parsed. The cut-outs are then placed without boxes. */
export function parseOcrBoxes(file: string): OcrBox[] {
  try {
    const once: unknown = JSON.parse(file);
    const entries: unknown = typeof once === 'string' ? JSON.parse(once) : once;
    return typeof entries === 'object' && entries ? Object.values(entries).flatMap((entry) => boxOf(entry) ?? []) : [];
  } catch {
    return [];
  }
}

const isNumber = (value: unknown) => typeof value === 'number';
const firstText = (...values: unknown[]) => values.find((value) => typeof value === 'string')?.trim();

function boxOf(entry: unknown): OcrBox | undefined {
  if (Array.isArray(entry)) {
    const [points, said] = entry as unknown[];
    const box = entry.length >= 2 ? around(points) : undefined;
    const text = firstText(said, Array.isArray(said) && said[0], isPlainObject(said) && said.text);
    return box ? { ...box, text } : between(entry);
  }
  if (!isPlainObject(entry)) return undefined;
  const box =
    around(entry.points) ??
    between(entry.bbox ?? entry.box ?? entry.rect) ??
    between([entry.x1 ?? entry.xmin, entry.y1 ?? entry.ymin, entry.x2 ?? entry.xmax, entry.y2 ?? entry.ymax]) ??
    bySize([entry.x ?? entry.left, entry.y ?? entry.top, entry.width ?? entry.w, entry.height ?? entry.h]);
  return box && { ...box, text: firstText(entry.text, entry.transcription, entry.content, entry.words) };
}

function around(list: unknown): OcrBox | undefined {
  const isPoint = (point: unknown): point is [number, number] =>
    Array.isArray(point) && isNumber(point[0]) && isNumber(point[1]);
  const points = Array.isArray(list) ? list.filter(isPoint) : [];
  if (points.length < 2) return undefined;
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  return { x1: Math.min(...xs), y1: Math.min(...ys), x2: Math.max(...xs), y2: Math.max(...ys) };
}

const between = (corners: unknown): OcrBox | undefined =>
  Array.isArray(corners) && corners.every(isNumber) ? around([corners.slice(0, 2), corners.slice(2, 4)]) : undefined;

function bySize(values: unknown[]): OcrBox | undefined {
  const [x = 0, y = 0, width = 0, height = 0] = values.every(isNumber) ? values : [];
  return width > 0 && height > 0 ? { x1: x, y1: y, x2: x + width, y2: y + height } : undefined;
}
