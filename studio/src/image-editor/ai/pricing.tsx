/** The prices of the AI tools, from a list that the page fetches once. */
import { Zap } from 'lucide-react';
import { useEffect } from 'react';
import { isPlainObject } from '#schema';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';
import { callTasks, type Fields } from '#studio/state/images/ai/taskClient.ts';

const prices = createSignalStore<readonly Fields[]>([]);
/** The fetch of the prices. Cleared when it fails, so that the next view asks again. */
let request: Promise<void> | undefined;

async function fetchPricing(): Promise<void> {
  const { ok, status, fields } = await callTasks('pricing');
  if (!ok) throw new Error(`定价查询失败（HTTP ${status}）`);
  prices.set(Array.isArray(fields.items) ? fields.items.filter(isPlainObject) : []);
}

/** The price in credits. An unknown price is a dash, since an empty one would look free. */
export function useCreditCost(modelKey: string): string | number {
  useEffect(() => {
    request ??= fetchPricing().catch((error: unknown) => {
      request = undefined;
      console.debug('[imageEditor] 未能查询定价:', error);
    });
  }, []);
  const cost = useSignalStore(prices).find((item) => item.modelKey === modelKey)?.displayCost;
  return typeof cost === 'number' || typeof cost === 'string' ? cost : '–';
}

export function CreditBadge({ model }: { model: string }) {
  return (
    <span className="inline-flex items-center gap-0.5 rounded-full bg-hover px-1.5 py-0.5 text-2xs text-text">
      <Zap className="size-2! text-warn" />
      {useCreditCost(model)}
    </span>
  );
}
