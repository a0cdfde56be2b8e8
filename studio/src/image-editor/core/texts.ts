import { type TextValues, translate } from '#studio/i18n/language.tsx';

/** What the editor says as a whole. Panels and tools have tables of their own. */
export const editorText = (key: string, fallback: string, values?: TextValues): string =>
  translate(`canvas.image_node.crop_tool.${key}`, fallback, values);
