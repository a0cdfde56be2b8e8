import type { StageEntity } from '#schema';
import { translate } from '#studio/i18n/language.tsx';

/** The stickers of a default screen, which are called so in the author's language, as are those buttons that show their name. */
export const withDefaultNames = (stickers: readonly StageEntity[]): StageEntity[] =>
  stickers.map((sticker) => {
    const { id, visual } = sticker;
    const name = translate(`stage.${id.replace('-', '_')}`, sticker.name);
    return { ...sticker, name, visual: visual?.text === sticker.name ? { ...visual, text: name } : visual };
  });
