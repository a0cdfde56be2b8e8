/** The backend charges a task once, at its end, for the hosted calls that it made. */
import { roundTo } from '#core';
import { translate } from '#studio/i18n/language.tsx';
import type { AgentTaskStatus, AgentTokenUsage, AgentToolStep } from '../conversations/records.ts';
import { imageSafeJsonReplacer } from '../conversations/redaction.ts';
import type { CompactionReport } from '../loop/events.ts';
import { buildAgentTraceToolCalls } from '../steps/trace.ts';
import { postToAgentService, readReply, refusalOf } from './backend.ts';
import type { UsageReport } from './request.ts';

export class UsageLedger {
  readonly #reports = new Map<symbol, UsageReport>();

  readonly add = (report: UsageReport): void => {
    const costCredits = report.costCredits ?? this.#reports.get(report.request)?.costCredits;
    this.#reports.set(report.request, { ...report, costCredits });
  };

  total({ hostedOnly = false } = {}): { usage: AgentTokenUsage; costCredits: number } {
    const sum = { promptTokens: 0, completionTokens: 0, cachedTokens: 0, totalTokens: 0 };
    let cost = 0;
    for (const { usage, costCredits = 0, isHosted } of this.#reports.values()) {
      if (hostedOnly && !isHosted) continue;
      sum.promptTokens += usage.promptTokens;
      sum.completionTokens += usage.completionTokens;
      sum.cachedTokens += usage.cachedTokens ?? 0;
      sum.totalTokens += usage.totalTokens || usage.promptTokens + usage.completionTokens;
      cost += costCredits;
    }
    return { usage: sum, costCredits: roundTo(cost, 4) };
  }
}

export interface Settlement {
  taskId: string;
  sessionId: string;
  modelKey?: string;
  ledger: UsageLedger;
  steps: readonly AgentToolStep[];
  durationMs: number;
  status: AgentTaskStatus;
  /** Oldest first. */
  compactions: readonly CompactionReport[];
  errorMessage?: string;
}

/** Reports a task's hosted calls, if any. Gives the charged credits, or undefined if the backend names none. */
export async function settleAgentTask(settlement: Settlement): Promise<number | undefined> {
  const { taskId, sessionId, modelKey, durationMs, status, compactions, errorMessage } = settlement;
  const { usage } = settlement.ledger.total({ hostedOnly: true });
  const { promptTokens: prompt, completionTokens: completion, cachedTokens: cached, totalTokens: total } = usage;
  if (prompt === 0 && completion === 0) return undefined;
  const operations = settlement.steps.filter(({ kind }) => kind !== 'compact');
  const compaction = compactions.at(-1);
  const request = {
    taskId,
    sessionId,
    modelKey,
    totalTokens: { prompt, completion, cached, total },
    toolCallCount: operations.length,
    toolCalls: buildAgentTraceToolCalls(operations),
    durationMs,
    status,
    compacted: compactions.some(({ failed }) => !failed),
    compactTokensBefore: compaction?.tokensBefore,
    compactTokensAfter: compaction?.tokensAfter,
    lightSkipped: false,
    usedFallback: compaction?.usedFallback === true,
    compactFailed: compaction?.failed === true,
    compactReason: compaction?.reason,
    windowNumber: compaction?.windowNumber,
    errorMessage,
  };
  const response = await postToAgentService('settle', JSON.stringify(request, imageSafeJsonReplacer));
  const reply = await readReply(response);
  const { status: httpStatus } = response;
  if (!response.ok) {
    throw refusalOf(
      reply,
      translate('agent.service.settle_failed', '任务结算失败（HTTP {status}）', { status: httpStatus }),
    );
  }
  if (reply.fields.success !== true) throw refusalOf(reply, translate('agent.service.not_settled', '任务结算未完成'));
  const { credits, costCredits } = reply.fields;
  if (typeof credits === 'number') {
    const detail = { credits, costCredits, usage: reply.fields.usage };
    globalThis.dispatchEvent?.(new CustomEvent('vts:credits-updated', { detail }));
  }
  return typeof costCredits === 'number' ? costCredits : undefined;
}
