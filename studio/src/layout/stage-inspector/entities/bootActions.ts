import { BOOT_ACTIONS } from '#schema';
import { type TranslateFn } from '#studio/i18n/language.tsx';

/** The steps of the loading screen that a tap on a sticker can trigger. */
export const bootActionOptions = (t: TranslateFn) =>
  [
    { id: BOOT_ACTIONS.advance, label: t('stage.inspector.allow_start_continue', '授权 / 开始 / 继续') },
    { id: BOOT_ACTIONS.retry, label: t('stage.inspector.load_again', '重试加载') },
    { id: BOOT_ACTIONS.back, label: t('stage.inspector.back', '返回') },
  ] as const;
