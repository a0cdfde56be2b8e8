import { PAGInit } from 'libpag';
import wasmUrl from 'libpag.wasm?url';
import type { FramePlayer } from './players.ts';

type Runtime = Awaited<ReturnType<typeof PAGInit>>;

export const wasmAddress = new URL(wasmUrl, import.meta.url).href;
const PAG_INIT_TIMEOUT_MS = 20_000;

let runtime: Promise<Runtime> | undefined;

function getGlobalPAG(): Promise<Runtime> {
  if (runtime) return runtime;
  runtime = new Promise((resolve, reject) => {
    const giveUp = () => reject(new Error(`PAG WASM initialization timed out after ${PAG_INIT_TIMEOUT_MS}ms`));
    const timer = setTimeout(giveUp, PAG_INIT_TIMEOUT_MS);
    // Keeps the library's notices out of the console.
    const options = { locateFile: (file: string) => (file.endsWith('.wasm') ? wasmAddress : file), print: () => {} };
    PAGInit(options)
      .finally(() => clearTimeout(timer))
      .then(resolve, reject);
  });
  // After a failure, the next animation tries to load the library again.
  runtime.catch(() => (runtime = undefined));
  return runtime;
}

/** The library's numbers for the ways to fit a picture. */
const scaleModeOf = (fit: string) => (fit === 'fill' ? 1 : fit === 'cover' ? 3 : 2);

export async function open(canvas: HTMLCanvasElement, data: ArrayBuffer): Promise<FramePlayer> {
  const { PAGFile, PAGView } = await getGlobalPAG();
  const file = await PAGFile.load(data).catch((cause: unknown) => {
    throw new Error('PAG 动效解析失败', { cause });
  });
  // A page can only have a few WebGL contexts; with `useCanvas2D`, all views share one.
  const view = await PAGView.init(file, canvas, { useScale: false, useCanvas2D: true }).catch((cause: unknown) => {
    throw /WebGL/.test(String(cause)) ? new Error('PAG 动效加载失败：此设备未开启图形加速 (WebGL)', { cause }) : cause;
  });
  if (!view) throw new Error('PAG 加载失败');
  const durationSec = file.duration() / 1e6;
  const totalFrames = Math.max(1, Math.round(durationSec * (file.frameRate() || 30)));

  let drawing: Promise<void> | undefined;
  let wanted: number | undefined;
  // Drawing a frame takes time. Of the frames that are requested meanwhile, only the newest is drawn.
  const drawWanted = async () => {
    while (wanted !== undefined) {
      view.setProgress(wanted);
      wanted = undefined;
      await view.flush();
    }
  };
  const setProgress = (progress: number): void => {
    wanted = progress;
    drawing ??= drawWanted().finally(() => {
      drawing = undefined;
      if (wanted !== undefined) setProgress(wanted);
    });
  };
  return {
    getDuration: () => durationSec,
    getTotalFrames: () => totalFrames,
    setProgress,
    setFit: (fit) => view.setScaleMode(scaleModeOf(fit)),
    play() {},
    pause() {},
    resize: () => view.updateSize(),
    destroy() {
      wanted = undefined;
      void Promise.resolve(drawing).finally(() => {
        view.destroy();
        file.destroy();
      });
    },
  };
}
