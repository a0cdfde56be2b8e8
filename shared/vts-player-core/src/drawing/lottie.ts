import { DotLottie } from '@lottiefiles/dotlottie-web';
import wasmUrl from '@lottiefiles/dotlottie-web/dotlottie-player.wasm?url';
import { isDotLottie } from '#core';
import type { FramePlayer } from './players.ts';

export const wasmAddress = new URL(wasmUrl, import.meta.url).href;
// By default, the library loads its WASM file from a public server.
DotLottie.setWasmUrl(wasmAddress);

export async function open(canvas: HTMLCanvasElement, data: ArrayBuffer): Promise<FramePlayer> {
  const player = new DotLottie({
    canvas,
    data: isDotLottie(data) ? data : new TextDecoder().decode(data),
    autoplay: false,
    useFrameInterpolation: true,
    renderConfig: { autoResize: false, devicePixelRatio: 1, freezeOnOffscreen: false },
  });
  // The library would size the canvas by its box on the screen, which is wrong in a zoomed stage or a turned sticker.
  Object.assign(player, { _syncCanvasSize() {} });
  await new Promise<void>((resolve, reject) => {
    const fail = (cause?: Error) => {
      reject(new Error('动效解析失败', { cause }));
      player.destroy();
    };
    player.addEventListener('load', () => resolve());
    player.addEventListener('loadError', ({ error }) => fail(error));
    // The library reads the data right after this event, and reports no error for an empty file or a damaged archive.
    player.addEventListener('ready', () => setTimeout(() => player.isLoaded || fail()));
  });
  return {
    getDuration: () => player.duration,
    getTotalFrames: () => player.totalFrames,
    setProgress: (progress) => player.setFrame(progress * Math.max(0, player.totalFrames - 1)),
    setFit: (fit) =>
      player.setLayout({ fit: fit === 'fill' ? 'fill' : fit === 'cover' ? 'cover' : 'contain', align: [0.5, 0.5] }),
    play() {},
    pause() {},
    resize: () => player.resize(),
    destroy: () => player.destroy(),
  };
}
