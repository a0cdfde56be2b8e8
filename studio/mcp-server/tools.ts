// Lists and runs the tools, and puts the bridge's answers into the form that models read.
import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js';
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
  // The whole failure, for it says what to call next.
  if (!answer.success) return { isError: true, content: [asText(answer)] };
  if (!isImageResult(answer.data)) return { content: [asText(answer.data)] };
  // With the picture in the text as well, a large one would pass what clients take in one message.
  return { content: [asText(answer.data.data), ...answer.data.images.flatMap(asImage)] };
}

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
  return studio.call('/api/call-core-api', { apiId: name.replace(/^vantoro_/, '').replace('_', '.'), params });
}

interface ImageResult {
  data: unknown;
  images: { url: string }[];
}

const isImageResult = (data: unknown): data is ImageResult =>
  (data as { kind?: unknown } | null)?.kind === 'image-result';

const asText = (value: unknown) => ({ type: 'text' as const, text: JSON.stringify(value ?? null) });

function asImage({ url }: { url: string }) {
  const [head, mimeType] = /^data:([^;,]+);base64,/.exec(url) ?? [];
  return head && mimeType ? [{ type: 'image' as const, mimeType, data: url.slice(head.length) }] : [];
}
