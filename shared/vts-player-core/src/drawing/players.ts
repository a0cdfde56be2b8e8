/** The players of vector animations, which show only the frame that they are told. Each loads when first needed. */
import type { IAnimationPlayer } from '#core';

export type AnimationKind = 'lottie' | 'pag';

/** Unknown values count as "contain". */
export type AnimationFit = 'contain' | 'cover' | 'fill' | (string & {});

export interface FramePlayer extends IAnimationPlayer {
  getTotalFrames(): number;
  setFit(fit: AnimationFit): void;
  /** Tells the player that the canvas has another size. */
  resize(): void;
  destroy(): void;
}

export const importPlayer = (kind: AnimationKind) => (kind === 'pag' ? import('./pag.ts') : import('./lottie.ts'));

export async function fetchAnimation(
  url: string,
  failureOf = (status: number) => `加载动效失败 HTTP ${status}`,
): Promise<ArrayBuffer> {
  const response = await fetch(url);
  if (!response.ok) throw new Error(failureOf(response.status));
  return response.arrayBuffer();
}
