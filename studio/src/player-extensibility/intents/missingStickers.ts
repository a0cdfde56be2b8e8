import { joined, translate } from '#studio/i18n/language.tsx';

/** Tells the author which exits no answer can take, and how to hide a button instead of deleting it. */
export const missingStickersText = (exits: readonly string[]): string =>
  exits.length > 0
    ? translate(
        'inspector.intent.missing_stickers',
        '以下分支没有按钮，任何回答都不会命中：{exits}。要隐藏按钮，请保留它，设为不透明度 0% 并开启「点击穿透」。',
        { exits: joined(exits) },
      )
    : '';
