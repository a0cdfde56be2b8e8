/*
 * Drives a purchase through its phases: idle, creating, awaiting, then paid or closed. An error
 * while creating ends the attempt, whereas an error while polling keeps the order awaited. Two
 * guards drop late answers: the generation counter for orders being created, and the effect's own
 * flag for polls.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { errorText } from '#studio/platform/errorText.ts';
import { type BillingOrder, createBillingOrder, fetchBillingOrder } from './billing.ts';

const POLL_INTERVAL_MS = 2000;

export type PaymentState = { phase: 'awaiting' | 'paid' | 'closed'; order: BillingOrder; pollError?: string };
export type CheckoutState =
  | PaymentState
  | { phase: 'idle' | 'creating' | 'error'; order?: undefined; message?: string };

/** Runs one purchase: creates the order, then polls it until it is paid or closed. */
export function useBillingCheckout(onPaid: () => void) {
  const [state, setState] = useState<CheckoutState>({ phase: 'idle' });
  /** Counts starts and resets. An order that arrives after a later start or reset is dropped. */
  const generation = useRef(0);
  const awaited = state.phase === 'awaiting' ? state.order : null;
  // Callers may pass a new function on each render; as an effect event it doesn't restart the
  // polling.
  const tellPaid = useEffectEvent(onPaid);

  useEffect(() => {
    if (!awaited) return undefined;
    let isWatching = true;
    let isAsking = false;
    const timer = setInterval(async () => {
      // Skips the tick while a slower request is still under way, so polls don't overlap.
      if (isAsking) return;
      isAsking = true;
      const next = await lookAt(awaited);
      if (!isWatching) return;
      // Stays true after a final answer, so that the order isn't polled again.
      isAsking = next.phase !== 'awaiting';
      setState(next);
      if (next.phase === 'paid') tellPaid();
    }, POLL_INTERVAL_MS);
    return () => {
      isWatching = false;
      clearInterval(timer);
    };
  }, [awaited]);

  async function start(skuId: string): Promise<void> {
    const own = ++generation.current;
    setState({ phase: 'creating' });
    const next = await createBillingOrder(skuId).then(
      (order): CheckoutState => ({ phase: 'awaiting', order }),
      (error: unknown): CheckoutState => ({ phase: 'error', message: errorText(error) }),
    );
    if (own === generation.current) setState(next);
  }

  function reset(): void {
    generation.current++;
    setState({ phase: 'idle' });
  }

  return { state, start, reset };
}

async function lookAt(awaited: BillingOrder): Promise<PaymentState> {
  try {
    // Fields that the poll's answer leaves out keep their values from the created order.
    const order = { ...awaited, ...(await fetchBillingOrder(awaited.orderNo)) };
    if (order.status === 'paid') return { phase: 'paid', order };
    if (order.status === 'closed' || order.status === 'failed') return { phase: 'closed', order };
    // Returns the same object, not the merged one: the effect depends on its identity, and a new
    // object would restart the interval after each poll.
    return { phase: 'awaiting', order: awaited };
  } catch (error) {
    return { phase: 'awaiting', order: awaited, pollError: errorText(error) };
  }
}
