/** Makes the parts of a sticker's mention, as in "@sticker/stage/name". */
import type { EndingType } from '#schema';

export interface StickerScope {
  kind: 'interaction' | 'ending' | 'ending-default' | 'loading';
  label?: string | undefined;
  variant?: EndingType | undefined;
}

export function stickerScopeLabel({ kind, label, variant }: StickerScope): string {
  if (kind === 'loading') return '开始画面';
  if (kind === 'interaction') return label || '交互节点';
  return `${kind === 'ending' ? label || '结局场景' : '默认结局'}(${variant === 'victory' ? '胜利' : '失败'})`;
}

/** Replaces all characters at which a mention would end. */
export const normalizeStickerMentionToken = (text: string): string =>
  text.replace(/[^\w\u4e00-\u9fa5.()（）[\]【】#+%-]+/g, '_').replace(/^_+|_+$/g, '') || '未命名贴片';
