/*
 * Opens a Lottie animation, packed or as JSON text, on a canvas and wraps the library's player as
 * a `CanvasPlayer`. The promise is fulfilled only after loading, so the duration and the number of
 * frames are known before a caller can ask for a frame.
 */
import { DotLottie } from '@lottiefiles/dotlottie-web';
import wasmUrl from '@lottiefiles/dotlottie-web/dotlottie-player.wasm?url';
import { isDotLottie } from '#core';
import type { StageVisualConfig } from '#schema';
import type { CanvasPlayer } from './players.ts';

// Otherwise it would ask a public server for it.
DotLottie.setWasmUrl(new URL(wasmUrl, import.meta.url).href);

/** The layer says which frame shows, so the player itself never runs. */
export async function open(
  canvas: HTMLCanvasElement,
  data: ArrayBuffer,
  fit: StageVisualConfig['imageFit'],
): Promise<CanvasPlayer> {
  const player = new DotLottie({
    canvas,
    data: isDotLottie(data) ? data : new TextDecoder().decode(data),
    autoplay: false,
    useFrameInterpolation: true,
    layout: { fit: fit === 'fill' || fit === 'cover' ? fit : 'contain', align: [0.5, 0.5] },
    renderConfig: { autoResize: false, devicePixelRatio: 1 },
  });
  await new Promise<void>((resolve, reject) => {
    player.addEventListener('load', () => resolve());
    player.addEventListener('loadError', ({ error }) => reject(error));
  });
  return {
    getDuration: () => player.duration,
    // Frames count from 0, so of 60 frames progress 1 gives frame 59, and 0.5 gives 29.5, which
    // interpolation can draw.
    setProgress: (progress) => player.setFrame(progress * Math.max(0, player.totalFrames - 1)),
    play() {},
    pause() {},
    resize: () => player.resize(),
    destroy: () => player.destroy(),
  };
}
