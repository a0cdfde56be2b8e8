// Lists and runs the tools, and puts the bridge's answers into the form that models read.
import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js';
import { NO_PROJECT, OPEN_A_PROJECT } from '#desktop/bridge/mcp.ts';
import { LOGIN_WAIT_MS, OWN_TOOLS, WAIT_FOR_LOGIN } from './ownTools.ts';
import { type BridgeAnswer, CALL_TIMEOUT_MS, type StudioConnection } from './studio.ts';

export async function listTools(studio: StudioConnection): Promise<Tool[]> {
  const own = OWN_TOOLS.map(({ name, description, inputSchema }) => ({ name, description, inputSchema }));
  const { success, data, error, message } = await studio.call('/api/tools');
  if (success) return [...own, ...(data as { tools: Tool[] }).tools];
  console.error('[vantoro-mcp] 未能读取 Studio 的工具列表:', error ?? message);
  return own;
}

export async function callTool(
  studio: StudioConnection,
  name: string,
  params: Record<string, unknown> = {},
): Promise<CallToolResult> {
  const answer = await askStudio(studio, name, params);
  // The answer has all fields of the failure, since they say what to call next.
  if (!answer.success) return { isError: true, content: [asText(answer)] };
  const result = { content: contentOf(answer.data) };
  const size = Buffer.byteLength(JSON.stringify(result));
  return size > MAX_RESULT_BYTES ? { isError: true, content: [asText(tooLarge(size))] } : result;
}

/** Above 10 MiB, the protocol's own client ends the connection, and all tools are lost. */
const MAX_RESULT_BYTES = 10 * 1024 * 1024 - 1024;

const tooLarge = (size: number): BridgeAnswer => ({
  success: false,
  code: 'E_RESULT_TOO_LARGE',
  retryable: false,
  error: `结果有 ${Math.ceil(size / 1024 / 1024)} MiB，超过一条消息的上限 10 MiB，未返回。操作本身已执行；请按该工具的参数缩小范围（起始行、子目录、单个节点、摘要视图或更小的尺寸）再读取。`,
});

async function askStudio(
  studio: StudioConnection,
  name: string,
  params: Record<string, unknown>,
): Promise<BridgeAnswer> {
  const own = OWN_TOOLS.find((tool) => tool.name === name);
  if (own?.name === WAIT_FOR_LOGIN) {
    const timeoutMs = Math.min(120_000, Math.max(1000, Number(params.timeoutMs) || LOGIN_WAIT_MS));
    return studio.call(own.path, { timeoutMs }, timeoutMs + CALL_TIMEOUT_MS - LOGIN_WAIT_MS);
  }
  if (own) return studio.call(own.path, params);
  if (/^vantoro_(agent|transaction)_/.test(name)) {
    const error = `${name} 不通过 MCP 提供：请直接使用领域工具（vantoro_graph_*、vantoro_stage_* 等）完成任务。`;
    return { success: false, code: 'E_TOOL_NOT_OFFERED', retryable: false, error };
  }
  const apiId = name.replace(/^vantoro_/, '').replace('_', '.');
  const answer = await studio.call('/api/call-core-api', { apiId, params });
  return answer.error === NO_PROJECT ? { ...answer, nextAction: OPEN_A_PROJECT } : answer;
}

interface ImageResult {
  data: unknown;
  images: { url: string }[];
}

const isImageResult = (data: unknown): data is ImageResult =>
  (data as { kind?: unknown } | null)?.kind === 'image-result';

function contentOf(data: unknown): CallToolResult['content'] {
  if (!isImageResult(data)) return [asText(data)];
  // The text leaves the pictures out, since a large picture sent twice would be too long for one message.
  return [asText(data.data), ...data.images.flatMap(asImage)];
}

const asText = (value: unknown) => ({ type: 'text' as const, text: JSON.stringify(value ?? null) });

function asImage({ url }: { url: string }) {
  const [head, mimeType] = /^data:([^;,]+);base64,/.exec(url) ?? [];
  return head && mimeType ? [{ type: 'image' as const, mimeType, data: url.slice(head.length) }] : [];
}
