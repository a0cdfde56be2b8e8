import { renderAsync } from 'docx-preview';
import { translate } from '#studio/i18n/language.tsx';

const CLASS_NAME = 'docx-render-doc';
const OUTSIDE_LINK = /^(?:https?|mailto):/i;

/** A page wider than the tab is scrolled to, not cut off on its left. */
const OWN_STYLE = `.${CLASS_NAME}-wrapper { box-sizing: border-box; width: max-content; min-width: 100%; background: none; }`;

/** The pages of a Word file with their styles. The file may come from anybody: nothing in it runs or leads the page away. */
export async function renderDocx(bytes: ArrayBuffer): Promise<HTMLElement> {
  const pages = document.createElement('div');
  await renderAsync(bytes, pages, undefined, {
    className: CLASS_NAME,
    inWrapper: true,
    ignoreWidth: false,
    ignoreHeight: false,
    // Embedded HTML would stand in a frame of the studio's own origin.
    renderAltChunks: false,
    // Pictures go with the pages; object addresses would stay for the life of the window.
    useBase64URL: true,
  }).catch((cause: unknown) => {
    // The renderer speaks of archives.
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
