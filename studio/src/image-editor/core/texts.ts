import { type TextValues, translate } from '#studio/i18n/language.tsx';

/** The texts of the editor as a whole. Panels and tools have their own tables. */
export const editorText = (key: string, fallback: string, values?: TextValues): string =>
  translate(`canvas.image_node.crop_tool.${key}`, fallback, values);
