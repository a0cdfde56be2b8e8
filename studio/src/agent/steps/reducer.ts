/** Turns the loop's events into the task's message. */
import { translate } from '#studio/i18n/language.tsx';
import { compactFailedMessage, compactWarning } from '../context/compaction.ts';
import type { AgentToolStep, AgentUiMessage } from '../conversations/records.ts';
import { imageSafeValue } from '../conversations/redaction.ts';
import type { AgentLoopEvent, CompactionReport } from '../loop/events.ts';
import { stripSalvagedToolMarkup } from '../loop/salvage.ts';
import { getToolActionMeta, readToolError, summarizeConfirmArgs } from './labels.ts';
import { clipOptional, MAX_TEXT } from './trace.ts';

export function applyAgentEvent(message: AgentUiMessage, event: AgentLoopEvent): AgentUiMessage {
  switch (event.type) {
    case 'thinking':
      return { ...message, thinking: (message.thinking ?? '') + event.content, isThinking: true };
    case 'text':
      return { ...message, text: message.text + event.content, isThinking: false };
    case 'tool_confirm':
    case 'tool_call': {
      const { toolCallId, toolName: name } = event;
      const waits = event.type === 'tool_confirm';
      const hasArguments = Object.keys(event.arguments).length > 0;
      const args = hasArguments ? summarizeConfirmArgs(name, imageSafeValue(event.arguments)) : '';
      // Removing the markup also removes indentation, so a text without markup is left alone.
      const text = /<tool_code/i.test(message.text) ? stripSalvagedToolMarkup(message.text) : message.text;
      const thinking = message.thinking && endParagraph(message.thinking);
      return upsertStep(
        { ...message, text: endParagraph(text), thinking, isThinking: false },
        {
          toolCallId,
          name,
          displayName: getToolActionMeta(name).displayName,
          status: waits ? 'confirm' : 'running',
          argsSummary: clipOptional(args, MAX_TEXT),
          summary: waits ? translate('agent.steps.needs_approval', '等待确认后才会执行') : undefined,
          startedAt: Date.now(),
        },
      );
    }
    case 'tool_result': {
      const { toolCallId, success } = event;
      const result = imageSafeValue(event.result);
      const name =
        message.toolCalls?.find((step) => step.toolCallId === toolCallId)?.name ??
        translate('agent_tools.unknown', '工具');
      const { displayName, summary } = getToolActionMeta(name, result, !success);
      const outcome = success
        ? ({ status: 'success' } as const)
        : ({ status: 'error', error: readToolError(result) } as const);
      return upsertStep(message, { toolCallId, name, displayName, summary, ...outcome, finishedAt: Date.now() });
    }
    case 'context_compacted':
      return withCompaction(message, event);
    case 'done':
      return message.text.trim() ? message : { ...message, text: event.finalText };
    case 'steering_injected':
      return { ...message, text: endParagraph(message.text) };
    case 'circuit_broken':
    case 'turn_started':
    case 'turn_completed':
      return message;
  }
}

/** Ends a text with a blank line, since the model's next words may begin with a heading or a list. */
const endParagraph = (text: string): string => (!text.trim() || text.endsWith('\n\n') ? text : `${text.trimEnd()}\n\n`);

export function withCompaction(message: AgentUiMessage, { failed, reason }: CompactionReport): AgentUiMessage {
  const warning = failed ? compactFailedMessage() : compactWarning();
  const earlier = message.toolCalls?.filter(({ kind }) => kind === 'compact').length ?? 0;
  return upsertStep(
    { ...message, contextCompacted: message.contextCompacted || !failed, contextCompactWarning: warning },
    {
      toolCallId: reason === 'manual' ? `compact_manual_${Date.now()}` : `compact_${earlier + 1}`,
      name: 'context_compact',
      displayName: translate('agent.steps.compaction', '压缩上下文'),
      status: failed ? 'error' : 'success',
      summary: warning,
      kind: 'compact',
      finishedAt: Date.now(),
    },
  );
}

function upsertStep(message: AgentUiMessage, step: AgentToolStep): AgentUiMessage {
  const steps = message.toolCalls ?? [];
  const index = steps.findIndex(({ toolCallId }) => toolCallId === step.toolCallId);
  return { ...message, toolCalls: index < 0 ? [...steps, step] : steps.with(index, { ...steps[index], ...step }) };
}
