/** Detects a task that repeats the same calls, makes no progress or costs more than a given budget. */
import { translate } from '#studio/i18n/language.tsx';
import type { BreakReason } from './events.ts';

const DEFAULT_CIRCUIT = { maxSameToolRepeats: 3, maxNoProgressRounds: 2, costBudget: Infinity };
export type CircuitBreakerConfig = typeof DEFAULT_CIRCUIT;

export interface CircuitTrip {
  reason: BreakReason;
  message: string;
}

/** Names a call by its tool and its whole arguments, so that revisions of one long file count as different calls. */
export function toolSignature(name: string, args: Record<string, unknown>): string {
  const keys = Object.keys(args).toSorted();
  return `${name}(${keys.map((key) => `${key}=${JSON.stringify(args[key])}`).join(',')})`;
}

export class CircuitBreaker {
  #lastSignature = '';
  #sameToolCount = 0;
  #noProgressCount = 0;
  readonly #config: CircuitBreakerConfig;

  constructor(config = DEFAULT_CIRCUIT) {
    this.#config = config;
  }

  record(signatures: readonly string[], producedText: boolean, totalCost: number): CircuitTrip | null {
    const { costBudget, maxNoProgressRounds, maxSameToolRepeats } = this.#config;
    if (totalCost > costBudget) {
      const text = '本次会话累计消耗已超预算（{max}），已自动终止。';
      return { reason: 'cost_budget', message: translate('agent.task.cost_budget', text, { max: costBudget }) };
    }
    if (signatures.length === 0 && !producedText) {
      if (++this.#noProgressCount < maxNoProgressRounds) return null;
      const text = '连续多轮没有任何进展，已自动终止以免空转。';
      return { reason: 'no_progress', message: translate('agent.task.no_progress', text) };
    }
    const signature = signatures.join('|');
    this.#noProgressCount = 0;
    this.#sameToolCount = signature && signature === this.#lastSignature ? this.#sameToolCount + 1 : 0;
    this.#lastSignature = signature;
    if (this.#sameToolCount < maxSameToolRepeats) return null;
    const text = '检测到重复调用相同操作，疑似陷入循环，已自动终止。';
    return { reason: 'tool_loop', message: translate('agent.task.tool_loop', text) };
  }
}
