/** Runs one tool call: with a time limit, a second try where that is safe, and a result whatever happens. */
import { isPlainObject } from '#schema';
import { errorText } from '#studio/platform/errorText.ts';
import { parseJson } from '#studio/platform/parseJson.ts';
import { cutText } from '../context/tokens.ts';
import type { AgentChatMessage, AgentTool, AgentToolCall, AgentToolContext, AgentToolResult } from './messages.ts';

export type ToolLookup = (name: string) => AgentTool | undefined;

/** Parses a call's arguments. Null when they aren't a JSON object: the call is then refused. */
export function parseToolArgs(text: string): Record<string, unknown> | null {
  const value = parseJson(text.trim() || '{}');
  return isPlainObject(value) ? value : null;
}

/** Replaces unreadable arguments by an empty object: many endpoints refuse the whole history for one such call. */
export const withReadableArgs = (call: AgentToolCall): AgentToolCall => ({
  ...call,
  function: { ...call.function, arguments: JSON.stringify(parseToolArgs(call.function.arguments) ?? {}) },
});

export const unreadableArgs = (text: string): AgentToolResult => ({
  success: false,
  data: { error: '参数不是合法的 JSON 对象，操作未执行', received: cutText(text, 500), recoverableByModel: true },
});

/** Splits calls into groups that run one after another. Neighbouring calls that may overlap run in parallel. */
export function buildExecutionGroups(calls: readonly AgentToolCall[], toolOf: ToolLookup): AgentToolCall[][] {
  const groups: AgentToolCall[][] = [];
  let overlapping: AgentToolCall[] | undefined;
  for (const call of calls) {
    const mayOverlap = toolOf(call.function.name)?.mayOverlap;
    if (mayOverlap && overlapping) overlapping.push(call);
    else {
      groups.push([call]);
      overlapping = mayOverlap ? groups.at(-1) : undefined;
    }
  }
  return groups;
}

/** Runs a tool until it ends, is stopped or runs out of time. A stopped tool gets a signal but isn't waited for. */
async function executeTool(
  tool: AgentTool,
  args: Record<string, unknown>,
  context: AgentToolContext,
  timeoutMs: number,
): Promise<AgentToolResult> {
  const run = new AbortController();
  const ended = new Promise<never>((_, reject) =>
    run.signal.addEventListener('abort', () => reject(run.signal.reason)),
  );
  const stop = () => run.abort(context.signal.reason);
  context.signal.addEventListener('abort', stop);
  const timer = setTimeout(() => run.abort(new Error(`工具 ${tool.name} 执行超时（${timeoutMs}ms）`)), timeoutMs);
  try {
    context.signal.throwIfAborted();
    return await Promise.race([ended, tool.execute(args, { ...context, signal: run.signal })]);
  } catch (error) {
    return { success: false, data: { error: errorText(error), retryable: true } };
  } finally {
    clearTimeout(timer);
    context.signal.removeEventListener('abort', stop);
  }
}

/** Runs a tool, and retries after a temporary failure. Tells the model to stop if it can't mend a failure. */
export async function runTool(
  tool: AgentTool,
  args: Record<string, unknown>,
  context: AgentToolContext,
  { timeoutMs, retries }: { timeoutMs: number; retries: number },
): Promise<AgentToolResult> {
  for (let attempt = 0; ; attempt++) {
    const result = await executeTool(tool, args, context, timeoutMs);
    const data = isPlainObject(result.data) ? result.data : {};
    if (result.success || data.recoverableByModel === true) return result;
    if (data.retryable === true && attempt < retries) continue;
    return { ...result, data: { ...data, _directive: 'stop', _hint: stopHint(data.retryable === true, retries) } };
  }
}

function stopHint(isRetryable: boolean, retries: number): string {
  if (!isRetryable) return '工具执行失败且不可恢复，已停止当前调用链。';
  if (retries === 0) return '工具临时失败，且未声明可安全自动重试，已停止当前调用链。';
  return `工具临时失败，自动重试 ${retries} 次后仍未成功。`;
}

/** Puts the images of a result into a user message, since endpoints accept images only there. */
export function toolImageMessage(toolCallId: string, { images, data }: AgentToolResult): AgentChatMessage[] {
  if (!images?.length) return [];
  const path = isPlainObject(data) && typeof data.savedPath === 'string' ? data.savedPath.replaceAll('\\', '/') : '';
  const mention = path.trim() && !path.startsWith('/') && !path.includes('..') ? `\n@assets/${path}` : '';
  const content = `工具 ${toolCallId} 返回的图片，请直接观察图片并继续任务。${mention}`;
  return [{ role: 'user', content, images: images.map(({ url }) => ({ url })) }];
}
