import { useEffect, useEffectEvent } from 'react';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import type { PanelContext, PanelDescriptor } from '#studio/registries/views.ts';
import { evaluateWhen } from '#studio/registries/when.ts';
import { useDocumentView } from '#studio/state/document/openWork.ts';
import { workContextOfPanels } from '#studio/state/view/panelContext.ts';
import { useView } from '#studio/state/view/viewState.ts';
import type { ActivityBarItem } from './ActivityBar.tsx';

/**
 * The context for labels and `when` clauses. Only panels of extensions may ask about the work, so the sidebar renders
 * again after an edit only if there is such a panel.
 */
export function useWorkContext(panels: readonly PanelDescriptor[]): PanelContext {
  const isAsked = panels.some(({ id }) => !id.startsWith('builtin.'));
  useDocumentView(({ snapshot }) => isAsked && snapshot);
  useView(({ selectedChapterIndex }) => isAsked && selectedChapterIndex);
  useView(({ selectedNodeIds }) => isAsked && selectedNodeIds);
  return workContextOfPanels();
}

/** Lists the buttons of the panels in order. Panels that can't be used now are greyed out. */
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

/** Calls `open` when another part of the studio asks for a panel through a window event. */
export function usePanelRequest(eventName: string, open: (panelId: string | undefined) => void): void {
  const latest = useEffectEvent(open);
  useEffect(() => {
    const listener = (event: Event) => latest((event as CustomEvent<{ panelId?: string } | null>).detail?.panelId);
    window.addEventListener(eventName, listener);
    return () => window.removeEventListener(eventName, listener);
  }, [eventName]);
}
