import { BOOT_ACTIONS } from '#schema';

/** What a sticker of the loading screen can make the player do. */
export const BOOT_ACTION_OPTIONS = [
  { id: BOOT_ACTIONS.advance, label: '授权 / 开始 / 继续' },
  { id: BOOT_ACTIONS.retry, label: '重试加载' },
  { id: BOOT_ACTIONS.back, label: '返回' },
] as const;
