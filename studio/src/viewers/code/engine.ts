import type { Lang } from '#studio/i18n/dictionaries.ts';
import type * as Monaco from './monaco.ts';

export type CodeEngine = typeof Monaco;

let engine: Promise<CodeEngine> | undefined;

/** The page's one code editor engine. Its own menus keep the language in which it was first loaded. */
export function loadCodeEngine(lang: Lang): Promise<CodeEngine> {
  engine ??= (async () => {
    if (lang === 'zh') await import('monaco-editor/nls/lang/zh-cn');
    return import('./monaco.ts');
  })();
  return engine;
}
