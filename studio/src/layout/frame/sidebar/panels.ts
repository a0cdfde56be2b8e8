import { useEffect, useEffectEvent } from 'react';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import type { PanelContext, PanelDescriptor } from '#studio/registries/views.ts';
import { evaluateWhen } from '#studio/registries/when.ts';
import { useDocumentView } from '#studio/state/document/openWork.ts';
import { workContextOfPanels } from '#studio/state/view/panelContext.ts';
import { useView } from '#studio/state/view/viewState.ts';
import type { ActivityBarItem } from './ActivityBar.tsx';

/** Labels and `when` clauses of extensions may ask about the work. Without such a panel, no edit draws the sidebar again. */
export function useWorkContext(panels: readonly PanelDescriptor[]): PanelContext {
  const isAsked = panels.some(({ id }) => !id.startsWith('builtin.'));
  useDocumentView(({ snapshot }) => isAsked && snapshot);
  useView(({ selectedChapterIndex }) => isAsked && selectedChapterIndex);
  useView(({ selectedNodeIds }) => isAsked && selectedNodeIds);
  return workContextOfPanels();
}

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
