import DOMPurify from 'dompurify';
import { Marked, type RendererObject } from 'marked';
import { highlightCode } from './highlightCode.ts';

const code: RendererObject['code'] = ({ text, lang }) =>
  `<pre><code>${lang ? highlightCode(text) : escapeText(text)}</code></pre>\n`;

const marked = new Marked({ gfm: true, renderer: { code } });

const outsideLink = (href: string, label: string) =>
  /^(?:https?:\/\/|mailto:)/i.test(href)
    ? `<a href="${escapeText(href).replaceAll('"', '&quot;')}" target="_blank" rel="noreferrer">${label}</a>`
    : label;

const chatMarked = new Marked({
  gfm: true,
  tokenizer: { html: () => undefined, tag: () => undefined },
  renderer: {
    code,
    image: ({ href, text }) => outsideLink(href, escapeText(text || href)),
    link({ href, tokens }) {
      return outsideLink(href, this.parser.parseInline(tokens));
    },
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

/** A model's answer, which must not fetch anything: markup is shown as text, pictures as links. */
export const renderChatMarkdown = (markdown: string): string =>
  DOMPurify.sanitize(chatMarked.parse(markdown, { async: false }), { ADD_ATTR: ['target'] });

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

export const slugOf = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s_-]/gu, '')
    .replace(/\s/g, '-');
