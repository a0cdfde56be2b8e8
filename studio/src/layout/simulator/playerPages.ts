/** The player's pages that the studio shows in frames. */
import { currentLang } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';

const MODULE_PAGE_PATH = {
  simulator: 'pages/simulator/index',
  starchart: 'pages/starchart/index',
  'stage-preview': 'pages/stage-preview/index',
  preview: 'pages/preview/index',
} as const;

/** Tells the player that it runs inside the studio. */
const STUDIO_PREVIEW_QUERY = 'studioPreview=1';

function withStudioPreviewFlag(address: string): string {
  const [, page = '', fragment = ''] = /^([^#]*)(.*)$/s.exec(address)!;
  return `${page}${page.includes('?') ? '&' : '?'}${STUDIO_PREVIEW_QUERY}${fragment === '#' ? '' : fragment}`;
}

/**
 * The address of a player page. The desktop application contains the built player; a plain browser uses the player's
 * development server.
 */
export function resolveModulePlayerUrl(module: keyof typeof MODULE_PAGE_PATH): string {
  const page = isDesktopRuntime() ? 'vantoro-player://player/index.html' : 'http://127.0.0.1:5174/';
  const language = currentLang() === 'en' ? '?lang=en' : '';
  return withStudioPreviewFlag(`${page}${language}#/${MODULE_PAGE_PATH[module]}`);
}
