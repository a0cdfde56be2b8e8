import { PAGInit } from 'libpag';
import wasmUrl from 'libpag.wasm?url';
import type { StageVisualConfig } from '#schema';
import type { CanvasPlayer } from './players.ts';

type Runtime = Awaited<ReturnType<typeof PAGInit>>;

let runtime: Promise<Runtime> | undefined;

function startRuntime(): Promise<Runtime> {
  const address = new URL(wasmUrl, import.meta.url).href;
  runtime ??= PAGInit({ locateFile: (file) => (file.endsWith('.wasm') ? address : file) });
  // Another animation may try again.
  runtime.catch(() => (runtime = undefined));
  return runtime;
}

/** The library's own numbers. */
const SCALE_MODES = { fill: 1, contain: 2, cover: 3, nine_slice: 2 } as const;

/** The layer says which frame shows, so the view itself never runs. */
export async function open(
  canvas: HTMLCanvasElement,
  data: ArrayBuffer,
  fit: StageVisualConfig['imageFit'],
): Promise<CanvasPlayer> {
  const { PAGFile, PAGView } = await startRuntime();
  const file = await PAGFile.load(data);
  const view = await PAGView.init(file, canvas, { useScale: false });
  if (!view) throw new Error('PAG 加载失败');
  view.setScaleMode(SCALE_MODES[fit]);

  let isDrawing = false;
  let wanted: number | undefined;
  // Drawing takes its time; whatever is asked for meanwhile waits, and only the newest frame counts.
  const drawWanted = async () => {
    isDrawing = true;
    while (wanted !== undefined && !view.isDestroyed) {
      view.setProgress(wanted);
      wanted = undefined;
      await view.flush();
    }
    isDrawing = false;
  };
  return {
    getDuration: () => file.duration() / 1e6,
    setProgress(progress) {
      wanted = progress;
      if (!isDrawing) void drawWanted();
    },
    play() {},
    pause() {},
    resize() {
      view.updateSize();
      if (!isDrawing) void view.flush();
    },
    destroy() {
      wanted = undefined;
      view.destroy();
      file.destroy();
    },
  };
}
