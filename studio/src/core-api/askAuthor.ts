import { ask, type Question } from '#studio/registries/ask.ts';
import { AUTHOR_ANSWER_MS } from '../../desktop/bridge/mcp.ts';

/** Asks the author on behalf of an outside client, which can't ask by itself. No answer in time counts as a no. */
export function askAuthor(question: Question): Promise<boolean> {
  const waiting = new AbortController();
  const timer = setTimeout(() => waiting.abort(), AUTHOR_ANSWER_MS);
  return ask(question, waiting.signal).finally(() => clearTimeout(timer));
}
