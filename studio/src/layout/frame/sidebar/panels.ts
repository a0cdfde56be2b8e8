import { useEffect, useEffectEvent } from 'react';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { evaluateWhen, type PanelContext, type PanelDescriptor } from '#studio/registries/index.ts';
import type { ActivityBarItem } from './ActivityBar.tsx';

/** Panels that can't be used now stand greyed out, in their places. */
export const toActivityItems = (
  panels: readonly PanelDescriptor[],
  context: PanelContext,
  t: TranslateFn,
): ActivityBarItem[] =>
  panels
    .toSorted((a, b) => a.order - b.order)
    .map(({ id, icon, getLabel, when }) => ({
      id,
      icon,
      label: getLabel(t, context),
      disabled: !evaluateWhen(when, context),
    }));

/** Other parts of the studio ask for a panel through a window event. */
export function usePanelRequest(eventName: string, open: (panelId: string | undefined) => void): void {
  const latest = useEffectEvent(open);
  useEffect(() => {
    const listener = (event: Event) => latest((event as CustomEvent<{ panelId?: string } | null>).detail?.panelId);
    window.addEventListener(eventName, listener);
    return () => window.removeEventListener(eventName, listener);
  }, [eventName]);
}
