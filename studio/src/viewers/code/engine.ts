import type { Lang } from '#studio/i18n/dictionaries.ts';
import type * as Monaco from './monaco.ts';

export type CodeEngine = typeof Monaco;

let engine: Promise<CodeEngine> | undefined;

/** Loads the code editor once for the page. Its menus keep the language of the first call. */
export function loadCodeEngine(lang: Lang): Promise<CodeEngine> {
  engine ??= (async () => {
    if (lang === 'zh') await import('monaco-editor/nls/lang/zh-cn');
    return import('./monaco.ts');
  })();
  return engine;
}
