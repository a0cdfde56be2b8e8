import type { StageEntity } from '#schema';
import { translate } from '#studio/i18n/language.tsx';

/** Names a default screen's stickers in the author's language. Buttons that show their name get the new text too. */
export const withDefaultNames = (stickers: readonly StageEntity[]): StageEntity[] =>
  stickers.map((sticker) => {
    const { id, visual } = sticker;
    const name = translate(`stage.${id.replace('-', '_')}`, sticker.name);
    return { ...sticker, name, visual: visual?.text === sticker.name ? { ...visual, text: name } : visual };
  });
