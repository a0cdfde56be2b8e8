import zh from './zh.json' with { type: 'json' };

export type Lang = 'zh' | 'en';

/** Nested tables of texts, reached by dotted keys such as `welcome.trash.days_left`. */
export interface Dictionary {
  readonly [segment: string]: string | Dictionary;
}

/** English for messages that the code holds only in Chinese, by the Chinese text. Empty until English is loaded. */
export const REPORTS: Record<string, string> = {};

/** The loaded dictionaries. English loads only when it is the language, so the start page needn't wait for both. */
export const DICT: Partial<Record<Lang, Dictionary>> = { zh };

export async function loadDictionary(lang: Lang): Promise<Dictionary> {
  if (!DICT[lang]) {
    const { texts, reports } = await import('./english.ts');
    Object.assign(REPORTS, reports);
    DICT[lang] = texts;
  }
  return DICT[lang];
}
