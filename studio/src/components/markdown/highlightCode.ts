const KEYWORDS =
  'abstract|as|async|await|bool|boolean|break|case|catch|class|const|continue|default|def|delete|do|elif|else|enum|export|extends|false|False|finally|fn|for|from|func|function|if|implements|import|in|instanceof|interface|let|new|nil|None|null|of|package|private|protected|public|return|self|static|struct|super|switch|this|throw|true|True|try|type|typeof|undefined|var|void|while|with|yield';

/** Tokens that most languages share. Comments and strings come first, so that words in them don't count as keywords. */
const TOKENS = [
  ['comment', String.raw`/\*[^]*?\*/|//.*|<!--[^]*?-->|(?<=^|\s)#(?!\{).*`],
  ['text', String.raw`"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|` + '`(?:\\\\.|[^`\\\\])*`'],
  ['number', String.raw`\b\d[\d_]*(?:\.\d+)?\b`],
  ['keyword', String.raw`\b(?:${KEYWORDS})\b`],
  ['name', String.raw`\b[\w$]+(?=\()`],
] as const;
/** Matches the class names that mark tokens. */
export const HIGHLIGHTED = new RegExp(`^code-(?:${TOKENS.map(([kind]) => kind).join('|')})$`);
const TOKEN = new RegExp(TOKENS.map(([kind, pattern]) => `(?<${kind}>${pattern})`).join('|'), 'gm');

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
const escape = (text: string) => text.replace(/[&<>"]/g, (character) => ENTITIES[character]!);

/** Source text as HTML, its tokens marked by classes. */
export function highlightCode(source: string): string {
  let html = '';
  let end = 0;
  for (const match of source.matchAll(TOKEN)) {
    const [kind] = Object.entries(match.groups!).find(([, text]) => text !== undefined)!;
    html += `${escape(source.slice(end, match.index))}<span class="code-${kind}">${escape(match[0])}</span>`;
    end = match.index + match[0].length;
  }
  return html + escape(source.slice(end));
}
