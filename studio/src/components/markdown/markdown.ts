import DOMPurify from 'dompurify';
import { Marked } from 'marked';
import { highlightCode } from './highlightCode.ts';

const marked = new Marked({
  gfm: true,
  renderer: {
    code: ({ text, lang }) => `<pre><code>${lang ? highlightCode(text) : escapeText(text)}</code></pre>\n`,
  },
});

const escapeText = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;');

/** Texts of others: whatever could run, or change how the rest of the page looks, is taken out. */
export function renderMarkdownInnerHtml(markdown: string): string {
  return DOMPurify.sanitize(marked.parse(markdown, { async: false }), {
    FORBID_TAGS: ['style', 'form'],
    FORBID_ATTR: ['style'],
  });
}

/** "Getting started!" becomes "getting-started"; a heading that comes again is numbered. */
export function addHeadingIds(html: string): string {
  const content = new DOMParser().parseFromString(html, 'text/html').body;
  const uses = new Map<string, number>();
  for (const heading of content.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
    const slug = slugOf(heading.textContent);
    const count = uses.get(slug) ?? 0;
    uses.set(slug, count + 1);
    heading.id = count ? `${slug}-${count}` : slug;
  }
  return content.innerHTML;
}

const slugOf = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s_-]/gu, '')
    .replace(/\s/g, '-');
