/** Writes layers as a PSD file, including the merged picture that file viewers show. */
import { type Layer, writePsd } from 'ag-psd';
import type { PsdExportLayer, PsdToWrite } from './records.ts';
import { offscreenPen, serve } from './workerSide.ts';

serve(({ width, height, layers }: PsdToWrite): Blob => {
  // The merged picture is put together here, before toLayer runs, because toLayer closes each
  // bitmap and a closed bitmap can't be drawn. Later layers cover earlier ones, so the list starts
  // with the bottom layer.
  const merged = offscreenPen(width, height);
  for (const { bitmap, left, top } of layers) merged.drawImage(bitmap, left, top);
  const document = {
    width,
    height,
    children: layers.map(toLayer),
    imageData: merged.getImageData(0, 0, width, height),
  };
  return new Blob([writePsd(document)], { type: 'application/octet-stream' });
});

function toLayer({ name, left, top, bitmap, text, textStart }: PsdExportLayer): Layer {
  const { width, height } = bitmap;
  const pen = offscreenPen(width, height);
  pen.drawImage(bitmap, 0, 0);
  // Frees the pixels early. Closing sets the bitmap's size to 0 × 0, so width and height are read
  // before it.
  bitmap.close();
  const layer = { name, left, top, imageData: pen.getImageData(0, 0, width, height) };
  if (!text) return layer;
  const style = {
    font: { name: text.fontFamily ?? '' },
    fontSize: text.fontSize,
    fauxBold: text.bold,
    fauxItalic: text.italic,
    fillColor: text.color,
  };
  const box = { left, top, right: left + width, bottom: top + height };
  // Moves to the start of the baseline, then turns there. Without a rotation, a start at (40, 90)
  // gives [1, 0, 0, 1, 40, 90]; missing values count as 0.
  const { a, b, c, d, e, f } = new DOMMatrix().translate(textStart?.x, textStart?.y).rotate(text.rotation);
  return { ...layer, text: { text: text.content, transform: [a, b, c, d, e, f], ...box, style } };
}
