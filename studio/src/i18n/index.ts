import enTexts from './en.json';
import zhTexts from './zh.json';

export type Lang = 'zh' | 'en';

/** Nested tables of texts, reached by dotted keys such as `welcome.trash.days_left`. */
export interface Dictionary {
  readonly [segment: string]: string | Dictionary;
}

export const zh: Dictionary = zhTexts;
export const en: Dictionary = enTexts;
export const DICT: Readonly<Record<Lang, Dictionary>> = { zh, en };
