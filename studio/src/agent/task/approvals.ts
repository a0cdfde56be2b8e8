/** Tools that the author has allowed for the conversation need no approval, by tool name or by category. */
import type { AgentTool } from '../loop/messages.ts';

export const categoryKeyForToolName = (name: string): string => `cat:${name.split('_', 1)[0]}`;

export const applySessionApprovals = (tools: readonly AgentTool[], allowed: ReadonlySet<string>): AgentTool[] =>
  tools.map((tool) =>
    tool.requiresConfirm && (allowed.has(tool.name) || allowed.has(categoryKeyForToolName(tool.name)))
      ? { ...tool, requiresConfirm: false }
      : tool,
  );
