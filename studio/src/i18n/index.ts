import zh from './zh.json' with { type: 'json' };

export type Lang = 'zh' | 'en';

/** Nested tables of texts, reached by dotted keys such as `welcome.trash.days_left`. */
export interface Dictionary {
  readonly [segment: string]: string | Dictionary;
}

/** The dictionaries that are at hand. English is fetched when it becomes the language: the start page shouldn't wait for both. */
export const DICT: Partial<Record<Lang, Dictionary>> = { zh };

export async function loadDictionary(lang: Lang): Promise<Dictionary> {
  return (DICT[lang] ??= (await import('./en.json')).default);
}
