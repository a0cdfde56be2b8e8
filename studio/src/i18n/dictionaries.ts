import zh from './zh.json' with { type: 'json' };

export type Lang = 'zh' | 'en';

/** Nested tables of texts, reached by dotted keys such as `welcome.trash.days_left`. */
export interface Dictionary {
  readonly [segment: string]: string | Dictionary;
}

/** The English of reports that are written in Chinese alone, by their Chinese. Empty until English is loaded. */
export const REPORTS: Record<string, string> = {};

/** The dictionaries that are at hand. English is fetched when it becomes the language: the start page shouldn't wait for both. */
export const DICT: Partial<Record<Lang, Dictionary>> = { zh };

export async function loadDictionary(lang: Lang): Promise<Dictionary> {
  if (!DICT[lang]) {
    const { texts, reports } = await import('./english.ts');
    Object.assign(REPORTS, reports);
    DICT[lang] = texts;
  }
  return DICT[lang];
}
