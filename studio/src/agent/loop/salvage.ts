/** Recovers tool calls that a model wrote into its text. */
import { isPlainObject } from '#schema';
import { parseJson } from '#studio/platform/parseJson.ts';
import { randomLetters } from '../ids.ts';
import type { AgentToolCall } from './messages.ts';

const TOOL_CODE_RE = /<tool_code\b[^>]*>([\s\S]*?)<\/tool_code>/gi;
const FENCE_RE = /```(?:json|tool[_-]?code)?\s*([\s\S]*?)```/gi;
const NAME_RE = /^[a-z]\w{0,79}$/i;
/** Tells a tool call from other JSON with a name, such as a manifest that the model shows to the author. */
const CALL_FIELD_RE = /"(?:arguments|parameters|function)"\s*:/;

export const stripSalvagedToolMarkup = (text: string): string =>
  text
    .replace(TOOL_CODE_RE, ' ')
    .replace(/[ \t]{2,}/g, ' ')
    .replace(/ +\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();

export function salvageToolCallsFromText(text: string): { toolCalls: AgentToolCall[]; cleanedText: string } {
  const found = new Map<string, AgentToolCall>();
  const take = (block: string, payload: string) => {
    const calls = normalizeToolCalls(extractJsonValue(payload.trim()));
    for (const call of calls) found.set(`${call.function.name}:${call.function.arguments}`, call);
    return calls.length > 0 ? '' : block;
  };
  let rest = text.replace(TOOL_CODE_RE, take);
  if (found.size === 0) {
    rest = text.replace(FENCE_RE, (block, payload: string) =>
      CALL_FIELD_RE.test(payload) ? take(block, payload) : block,
    );
  }
  if (found.size === 0 && looksLikeBareToolDump(text)) rest = take(text, text);
  return { toolCalls: [...found.values()], cleanedText: found.size > 0 ? stripSalvagedToolMarkup(rest) : text };
}

const looksLikeBareToolDump = (text: string) =>
  text.trimStart().startsWith('{') && text.includes('"name"') && text.includes('"arguments"');

function extractJsonValue(text: string): unknown {
  const inner = text.slice(Math.max(0, text.search(/[[{]/)));
  const end = Math.max(inner.lastIndexOf('}'), inner.lastIndexOf(']'));
  return parseJson(text) ?? parseJson(inner.slice(0, end + 1));
}

function normalizeToolCalls(value: unknown): AgentToolCall[] {
  if (Array.isArray(value)) return value.flatMap(normalizeToolCalls);
  if (!isPlainObject(value)) return [];
  const list = [value.tool_calls, value.toolCalls].find(Array.isArray);
  if (list) return normalizeToolCalls(list);
  const part = isPlainObject(value.function) ? value.function : value;
  const name = typeof part.name === 'string' ? part.name.trim() : '';
  if (!NAME_RE.test(name)) return [];
  const args = stringifyArgs(part.arguments ?? value.arguments ?? value.parameters);
  return [{ id: `salvage_${name}_${randomLetters(8)}`, function: { name, arguments: args } }];
}

function stringifyArgs(args: unknown): string {
  if (typeof args !== 'string') return args && typeof args === 'object' ? JSON.stringify(args) : '{}';
  const value = args.trim() || '{}';
  return parseJson(value) === undefined ? JSON.stringify({ value }) : value;
}
