/** Finds the turns of a conversation, and the matches of a search in it. */

export interface ChatSnippet {
  before: string;
  match: string;
  after: string;
  count: number;
}

/** Gives the indexes at which turns begin: the first message, and each one of the author. */
export const turnStarts = (messages: readonly { role: string }[]): number[] =>
  [...messages.keys()].filter((index) => index === 0 || messages[index]!.role === 'user');

export function findChatMatches(messages: readonly { text?: string }[], query: string): number[] {
  const wanted = query.trim().toLowerCase();
  return wanted ? [...messages.keys()].filter((index) => messages[index]!.text?.toLowerCase().includes(wanted)) : [];
}

export function buildChatSnippet(text: string, query: string, before = 40, after = 90): ChatSnippet | null {
  const wanted = query.trim().toLowerCase();
  const lower = text.toLowerCase();
  const at = wanted ? lower.indexOf(wanted) : -1;
  if (at < 0) return null;
  const end = at + wanted.length;
  const cut = (from: number, to: number) => text.slice(Math.max(0, from), to).replace(/\s+/g, ' ');
  return {
    before: (at > before ? '…' : '') + cut(at - before, at),
    match: cut(at, end),
    after: cut(end, end + after) + (end + after < text.length ? '…' : ''),
    count: lower.split(wanted).length - 1,
  };
}
