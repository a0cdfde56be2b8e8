import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react';
import { DICT, type Dictionary, type Lang, loadDictionary } from './dictionaries.ts';

export type TextValues = Readonly<Record<string, string | number | undefined>>;

/** Looks a text up by its dotted key. `fallback`, the Chinese text, is used when the dictionary lacks the key. */
export type TranslateFn = (key: string, fallback?: string, values?: TextValues) => string;

interface LanguageState {
  lang: Lang;
  setLang: (lang: Lang) => void;
  t: TranslateFn;
}

/** The page's language for code outside components; the provider keeps it up to date. */
let langSnapshot: Lang = 'zh';
const speak = (lang: Lang) => void (langSnapshot = lang);

export const currentLang = (): Lang => langSnapshot;

export const translate: TranslateFn = (key, fallback = '', values) =>
  interpolate(lookup(DICT[langSnapshot], key) ?? fallback, values);

/** Joins names or clauses with the punctuation of the page's language. */
export const joined = (parts: Iterable<string>, mark: '、' | '；' = '、'): string =>
  Array.from(parts).join(langSnapshot === 'zh' ? mark : { '、': ', ', '；': '; ' }[mark]);

/** Joins the first few names. If there are more, the text also says how many there are in all. */
export function firstNames(names: readonly string[], most = 3): string {
  const shown = joined([...new Set(names)].slice(0, most));
  return names.length > most
    ? translate('common.more_names', '{names} 等 {count} 项', { names: shown, count: names.length })
    : shown;
}

export function lookup(dictionary: Dictionary | undefined, key: string): string | undefined {
  let found: string | Dictionary | undefined = dictionary;
  for (const segment of key.split('.')) {
    if (typeof found !== 'object' || !Object.hasOwn(found, segment)) return undefined;
    found = found[segment];
  }
  return typeof found === 'string' ? found : undefined;
}

export function interpolate(text: string, values?: TextValues): string {
  if (!values) return text;
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? String(values[name] ?? placeholder) : placeholder,
  );
}

function storedLang(storageKey: string): Lang | null {
  try {
    const stored = localStorage.getItem(storageKey);
    return stored === null ? null : stored === 'en' ? 'en' : 'zh';
  } catch {
    return null;
  }
}

const readInitialLang = (storageKey: string): Lang => storedLang(storageKey) ?? 'zh';

function storeLang(storageKey: string, lang: Lang): void {
  try {
    localStorage.setItem(storageKey, lang);
  } catch {
    // Blocked or full storage: the language still holds for this page.
  }
}

const DEFAULT_LANGUAGE_FALLBACK: LanguageState = { lang: 'zh', setLang: () => undefined, t: translate };

const I18nContext = createContext<LanguageState | null>(null);

export function useLanguage(): LanguageState {
  return useContext(I18nContext) ?? DEFAULT_LANGUAGE_FALLBACK;
}

/** Holds the page's language. The choice is stored under `storageKey`, and read again when that key changes. */
export function I18nProvider({ storageKey, children }: { storageKey: string; children: ReactNode }) {
  const [choice, setChoice] = useState(() => ({ storageKey, lang: readInitialLang(storageKey) }));
  const chosen = choice.storageKey === storageKey ? choice.lang : (storedLang(storageKey) ?? choice.lang);
  if (choice.storageKey !== storageKey) setChoice({ storageKey, lang: chosen });
  // If the page was English at the sign-in, an account without a stored language becomes English too.
  useEffect(() => {
    if (chosen === 'en' && !storedLang(storageKey)) storeLang(storageKey, chosen);
  }, [chosen, storageKey]);
  useEffect(() => {
    const followOtherWindows = ({ key }: StorageEvent) => {
      const lang = key === storageKey && storedLang(storageKey);
      if (lang) setChoice({ storageKey, lang });
    };
    window.addEventListener('storage', followOtherWindows);
    return () => window.removeEventListener('storage', followOtherWindows);
  }, [storageKey]);
  const loaded = useLoadedLang(chosen);
  const lang = loaded ?? 'zh';
  speak(lang);

  const state = useMemo<LanguageState>(
    () => ({
      lang,
      setLang: (next) => {
        setChoice({ storageKey, lang: next });
        storeLang(storageKey, next);
      },
      // A new function for each language, so that texts memoized with `t` as a dependency are looked up again.
      t: (...text) => translate(...text),
    }),
    [lang, storageKey],
  );
  return <I18nContext value={state}>{loaded && children}</I18nContext>;
}

/**
 * The chosen language once its dictionary is loaded, or Chinese if the loading fails. Until then the previous language,
 * or null at the start.
 */
function useLoadedLang(chosen: Lang): Lang | null {
  const [loaded, setLoaded] = useState<Lang | null>(null);
  useEffect(() => {
    if (DICT[chosen]) return;
    loadDictionary(chosen).then(
      () => setLoaded(chosen),
      (error: unknown) => {
        console.error('[i18n] 词典加载失败:', error);
        setLoaded('zh');
      },
    );
  }, [chosen]);
  if (!DICT[chosen]) return loaded;
  if (loaded !== chosen) setLoaded(chosen);
  return chosen;
}
