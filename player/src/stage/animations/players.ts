/** The players of vector animations. Each is fetched when the first entity needs it. */
import type { IAnimationPlayer } from '#core';
import type { StageVisualConfig } from '#schema';

export interface CanvasPlayer extends IAnimationPlayer {
  /** The canvas has another size. */
  resize(): void;
  destroy(): void;
}

type Fit = StageVisualConfig['imageFit'];

export async function openAnimation(
  type: 'lottie' | 'pag',
  canvas: HTMLCanvasElement,
  url: string,
  fit: Fit,
): Promise<CanvasPlayer> {
  const response = await fetch(url);
  if (!response.ok) throw new Error(`加载动效失败 HTTP ${response.status}`);
  const data = await response.arrayBuffer();
  const { open } = type === 'lottie' ? await import('./lottie.ts') : await import('./pag.ts');
  return open(canvas, data, fit);
}
