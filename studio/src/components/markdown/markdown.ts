import DOMPurify from 'dompurify';
import { Marked, type RendererObject, type TokenizerObject } from 'marked';
import { HIGHLIGHTED, highlightCode } from './highlightCode.ts';

const code: RendererObject['code'] = ({ text, lang }) =>
  `<pre><code>${lang ? highlightCode(text) : escapeText(text)}</code></pre>\n`;

const BOLD = /^\*\*(?![\s*])[^*\n]*[^\s*]\*\*(?!\*)/;

/**
 * Reads bold text also without a space after it, as in Chinese: "**船长：**". Markdown's own rule would show
 * the stars. In `masked`, the stars of code and links are blanked out.
 */
const emStrong: TokenizerObject['emStrong'] = function (source, masked) {
  const length = BOLD.exec(masked.slice(-source.length))?.[0].length;
  if (!length) return false;
  const text = source.slice(2, length - 2);
  return { type: 'strong', raw: source.slice(0, length), text, tokens: this.lexer.inlineTokens(text) };
};

const marked = new Marked({ gfm: true, tokenizer: { emStrong }, renderer: { code } });

const OUTSIDE = /^(?:https?:\/\/|mailto:)/i;

const outsideLink = (href: string, label: string) =>
  OUTSIDE.test(href)
    ? `<a href="${escapeText(href).replaceAll('"', '&quot;')}" target="_blank" rel="noreferrer">${label}</a>`
    : label;

const chatMarked = new Marked({
  gfm: true,
  tokenizer: { emStrong, html: () => undefined, tag: () => undefined },
  renderer: {
    code,
    image: ({ href, text }) => outsideLink(href, escapeText(text || href)),
    link({ href, tokens }) {
      return outsideLink(href, this.parser.parseInline(tokens));
    },
  },
});

const escapeText = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;');

/**
 * Converts markdown to HTML. A text that is nested too deeply, as when a model has written "- - - …" without
 * end, is shown as plain text.
 */
function toHtml(reader: Marked, markdown: string): string {
  try {
    return reader.parse(markdown, { async: false });
  } catch (error) {
    console.warn('[markdown] 无法排版:', error);
    return `<p>${escapeText(markdown).replaceAll('\n', '<br>')}</p>`;
  }
}

/** Converts markdown to elements, but without what could run, cover the rest of the page or change the page's look. */
function renderText(markdown: string): Element {
  const text = DOMPurify.sanitize(toHtml(marked, markdown), {
    FORBID_TAGS: ['style', 'form', 'button', 'dialog'],
    FORBID_ATTR: ['style', 'popover'],
    RETURN_DOM: true,
  })!;
  for (const element of text.querySelectorAll('[class]')) {
    if (!HIGHLIGHTED.test(element.getAttribute('class')!)) element.removeAttribute('class');
  }
  nameHeadings(text);
  return text;
}

/** Renders a single text. Links to headings work; relative links are removed, since they would lead into the studio. */
export function renderMarkdownInnerHtml(markdown: string): string {
  const text = renderText(markdown);
  for (const link of text.querySelectorAll('[href]')) {
    const address = link.getAttribute('href')!;
    if (!address.startsWith('#') && !OUTSIDE.test(address)) link.removeAttribute('href');
  }
  return text.innerHTML;
}

/** Renders a model's answer, which must not fetch anything: HTML is shown as text, and pictures as links. */
export const renderChatMarkdown = (markdown: string): string =>
  DOMPurify.sanitize(toHtml(chatMarked, markdown), { ADD_ATTR: ['target'] });

/** Renders a document that links to others. `mediaUrl` gives the addresses of its pictures and films. */
export function renderDocument(markdown: string, mediaUrl?: (address: string) => string): string {
  const text = renderText(markdown);
  for (const medium of mediaUrl ? text.querySelectorAll('[src]') : []) {
    medium.setAttribute('src', mediaUrl!(medium.getAttribute('src')!));
  }
  return text.innerHTML;
}

/** Gives each heading an id for links: "getting-started" for "Getting started!". Repeated headings are numbered. */
function nameHeadings(text: Element): void {
  const uses = new Map<string, number>();
  for (const heading of text.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
    const slug = slugOf(heading.textContent);
    const count = uses.get(slug) ?? 0;
    uses.set(slug, count + 1);
    heading.id = count ? `${slug}-${count}` : slug;
  }
}

export const slugOf = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\s_-]/gu, '')
    .replace(/\s/g, '-');
