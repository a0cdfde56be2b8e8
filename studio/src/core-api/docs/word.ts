/** Converts a Word document to markdown. The XML is only searched for tags, so it need not be valid. */
import { listZipEntries } from '#studio/state/bundle/zipEntries.ts';
import { isScriptHeading, MAX_HEADING_CHARS } from './headings.ts';

/** The first bytes of Word files that are old or have a password. */
const COMPOUND_FILE = [0xd0, 0xcf, 0x11, 0xe0];

export function parseDocxToMarkdown(bytes: Uint8Array): string {
  if (COMPOUND_FILE.every((byte, place) => bytes[place] === byte)) {
    throw new Error('旧版 .doc 或带密码的文档无法读取，请在 Word 或 WPS 中另存为不带密码的 .docx');
  }
  const part = listZipEntries(bytes).find(({ name }) => name === 'word/document.xml');
  if (!part) throw new Error('无效的 docx 文件：未找到 word/document.xml');
  return convertWordXmlToMarkdown(new TextDecoder().decode(part.read()));
}

/** A tag, and the text that follows it. */
const TAG = /<(\/?)([\w:.-]+)(\s[^<>]*|\/)?>([^<]*)/g;

export function convertWordXmlToMarkdown(xml: string): string {
  const reader = new DocumentReader();
  let fallbackDepth = 0;
  for (const [, slash, name = '', attributes = '', text = ''] of xml.matchAll(TAG)) {
    const opens = !slash;
    const closes = !opens || attributes.endsWith('/');
    // Word stores the text of a text box twice. The second copy, for older programs, is skipped.
    if (name === 'mc:Fallback') fallbackDepth += Number(opens) - Number(closes);
    if (fallbackDepth > 0) continue;
    if (opens) reader.open(name, attributes, closes ? '' : text);
    if (closes) reader.close(name);
  }
  return reader.blocks.join('\n\n');
}

interface Paragraph {
  text: string;
  style?: string;
  isBold?: boolean;
}

class DocumentReader {
  readonly blocks: string[] = [];
  /** A stack: the paragraphs of a text box are inside another paragraph. */
  readonly #paragraphs: Paragraph[] = [];
  /** The rows of the open table. A cell is a list of paragraphs, with the text of any table inside it. */
  #rows: string[][][] = [];
  #tableDepth = 0;

  open(name: string, attributes: string, text: string): void {
    if (name === 'w:p') this.#paragraphs.push({ text: '' });
    else if (name === 'w:tbl') this.#tableDepth += 1;
    else if (name === 'w:tr' && this.#tableDepth === 1) this.#rows.push([]);
    else if (name === 'w:tc' && this.#tableDepth === 1) this.#rows.at(-1)?.push([]);
    else this.#readInline(name, attributes, text);
  }

  #readInline(name: string, attributes: string, text: string): void {
    const paragraph = this.#paragraphs.at(-1);
    if (!paragraph) return;
    const value = () => /\bw:val=["']([^"']*)/.exec(attributes)?.[1]?.toLowerCase();
    if (name === 'w:t') paragraph.text += decodeXmlEntities(text);
    else if (name === 'w:br') paragraph.text += '\n';
    else if (name === 'w:tab') paragraph.text += '\t';
    else if (name === 'w:pStyle') paragraph.style ??= value();
    else if (name === 'w:b') paragraph.isBold ||= !['0', 'false', 'off'].includes(value() ?? text.toLowerCase());
  }

  close(name: string): void {
    if (name === 'w:p') this.#closeParagraph();
    else if (name === 'w:tbl' && this.#tableDepth > 0 && --this.#tableDepth === 0) this.#closeTable();
  }

  #closeParagraph(): void {
    const paragraph = this.#paragraphs.pop();
    const text = paragraph?.text.trim();
    if (!paragraph || !text) return;
    if (this.#tableDepth > 0) this.#rows.at(-1)?.at(-1)?.push(text);
    else this.blocks.push(`${'#'.repeat(headingLevel(paragraph, text))} ${text}`.trimStart());
  }

  #closeTable(): void {
    const rows = this.#rows.filter((cells) => cells.length > 0);
    this.#rows = [];
    const length = rows.reduce((widest, cells) => Math.max(widest, cells.length), 0);
    const line = (cellAt: (column: number) => string) =>
      `| ${Array.from({ length }, (_, column) => cellAt(column)).join(' | ')} |`;
    const [head, ...body] = rows.map((cells) =>
      line((column) => cells[column]?.join(' ').replaceAll('|', '\\|') ?? ''),
    );
    if (head) this.blocks.push([head, line(() => '---'), ...body].join('\n'));
  }
}

/** Gives a heading level, 0 for body text. Short bold lines count as headings, since many scripts use no styles. */
function headingLevel({ style = '', isBold }: Paragraph, text: string): number {
  if (style === 'title') return 1;
  if (style === 'subtitle') return 2;
  const [, level] = /^(?:heading)?([1-6])$/.exec(style) ?? [];
  if (level) return Number(level);
  return (isBold && text.length <= MAX_HEADING_CHARS) || isScriptHeading(text) ? 2 : 0;
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };
const LAST_CODE_POINT = 0x10ffff;

const decodeXmlEntities = (text: string): string =>
  text.replace(/&(?:(amp|lt|gt|quot|apos)|#(\d+|x[\da-fA-F]+));/g, (whole, name?: string, digits?: string) => {
    if (name) return ENTITIES[name]!;
    const codePoint = Number(`0${digits}`);
    return codePoint <= LAST_CODE_POINT ? String.fromCodePoint(codePoint) : whole;
  });
