import { renderAsync } from 'docx-preview';
import { translate } from '#studio/i18n/language.tsx';

const CLASS_NAME = 'docx-render-doc';
const OUTSIDE_LINK = /^(?:https?|mailto):/i;

/** Gives wide pages room: the renderer centres pages, which would cut off the left side of a wide one. */
const OWN_STYLE = `.${CLASS_NAME}-wrapper { box-sizing: border-box; width: max-content; min-width: 100%; background: none; }`;

/**
 * Renders the pages of a Word file with their styles. The file may come from anybody, so nothing in it runs, and no
 * link replaces the studio's page.
 */
export async function renderDocx(bytes: ArrayBuffer): Promise<HTMLElement> {
  const pages = document.createElement('div');
  await renderAsync(bytes, pages, undefined, {
    className: CLASS_NAME,
    inWrapper: true,
    ignoreWidth: false,
    ignoreHeight: false,
    // Embedded HTML is left out: it would run in a frame with the studio's own origin.
    renderAltChunks: false,
    // Pictures become data URLs, which are freed with the pages. Object URLs would stay until the window closes.
    useBase64URL: true,
  }).catch((cause: unknown) => {
    // The renderer's own message is about ZIP archives.
    throw new Error(translate('viewer.docx_damaged', '文件已损坏，或不是 Word 文档'), { cause });
  });
  for (const link of pages.querySelectorAll('a')) {
    const address = link.getAttribute('href') ?? '';
    if (address.startsWith('#')) {
      link.addEventListener('click', (event) => {
        event.preventDefault();
        pages.querySelector(`#${CSS.escape(address.slice(1))}`)?.scrollIntoView();
      });
      continue;
    }
    if (!OUTSIDE_LINK.test(address)) link.removeAttribute('href');
    link.target = '_blank';
    link.rel = 'noopener noreferrer';
  }
  pages.append(Object.assign(document.createElement('style'), { textContent: OWN_STYLE }));
  return pages;
}
