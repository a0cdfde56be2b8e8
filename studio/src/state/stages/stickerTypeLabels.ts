/*
 * Maps each sticker type to its Chinese label; a type without one doesn't compile.
 */
import type { StageEntityType } from '#schema';

export const STICKER_TYPE_LABELS: Record<StageEntityType, string> = {
  button: '按钮 / 文本',
  image: '图片',
  video: '视频',
  lottie: 'Lottie 动效',
  pag: 'PAG 动效',
  polygon: '异形贴片',
  qte: '快速点击',
  counter: '计数器',
  progress: '进度条',
  canvas: '画布托盘',
};
