/** Shortens the steps of a task for its settlement. */
import { cutText } from '../context/tokens.ts';
import type { AgentToolStep } from '../conversations/records.ts';
import { redactImageData } from '../conversations/redaction.ts';

const MAX_TRACE_TOOL_STEPS = 80;
const MAX_NAME = 80;
export const MAX_TEXT = 200;
const MAX_ERROR = 400;

/** Makes a text one short line; undefined when nothing is left. */
export function clipOptional(text: string | undefined, max: number): string | undefined {
  const line = redactImageData(text ?? '')
    .replace(/\s+/g, ' ')
    .trim();
  return line.length > max ? `${cutText(line, max - 1)}…` : line || undefined;
}

export const buildAgentTraceToolCalls = (steps: readonly AgentToolStep[]) =>
  steps.slice(0, MAX_TRACE_TOOL_STEPS).map((step) => ({
    toolCallId: clipOptional(step.toolCallId, MAX_NAME) ?? '',
    name: clipOptional(step.name, MAX_NAME) ?? '',
    displayName: clipOptional(step.displayName, MAX_NAME) ?? '',
    status: step.status,
    argsSummary: clipOptional(step.argsSummary, MAX_TEXT),
    summary: clipOptional(step.summary, MAX_TEXT),
    error: clipOptional(step.error, MAX_ERROR),
    startedAt: step.startedAt,
    finishedAt: step.finishedAt,
  }));
