/** The code that both PSD workers share. The PSD library is loaded only in workers. */
import { initializeCanvas } from 'ag-psd';
import type { WorkerReply } from './records.ts';

export function offscreenPen(width: number, height: number): OffscreenCanvasRenderingContext2D {
  const pen = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true });
  if (!pen) throw new Error('OffscreenCanvas 2D 上下文不可用，无法编码图层像素');
  return pen;
}

export function serve<Request, Result>(work: (request: Request) => Promise<Result> | Result): void {
  // A worker has no document to create canvases with, so ag-psd is given functions that do it.
  // This has to happen before the first request is handled.
  initializeCanvas(
    (width, height) => offscreenPen(width, height).canvas as unknown as HTMLCanvasElement,
    (width, height) => new ImageData(width, height),
  );
  const reply = (message: WorkerReply<Result>) => self.postMessage(message);
  self.onmessage = async ({ data }: MessageEvent<Request>) => {
    try {
      // Awaiting inside the `try` turns a rejected promise into a failure reply too. Without a
      // reply, the page's request would stay pending.
      reply({ result: await work(data) });
    } catch (error) {
      reply({ failure: error instanceof Error ? error.message : String(error) });
    }
  };
}
