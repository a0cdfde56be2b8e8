import { lazy, Suspense } from 'react';
import { IconFont } from '#studio/components/icons/IconFont.tsx';
import { AGENT_PANEL_ID } from '#studio/layout/frame/frame.tsx';
import type { PanelRegistry } from '#studio/registries/views.ts';
import type { AgentPanelProps } from './AgentPanel.tsx';
import { appendToDraft } from './composer/draft.ts';

const loadPanel = () => import('./AgentPanel.tsx');
const AgentPanel = lazy(async () => ({ default: (await loadPanel()).AgentPanel }));

export function registerBuiltinAgentPanel(registry: PanelRegistry): void {
  registry.register({
    id: AGENT_PANEL_ID,
    side: 'right',
    order: 0,
    icon: <IconFont name="zhinengti" size={18} color="currentColor" aria-hidden />,
    getLabel: (t) => t('agent_sidebar.title', 'AI 助手'),
    render: (context) => (
      <Suspense>
        <AgentPanel {...(context as AgentPanelProps)} />
      </Suspense>
    ),
  });
  // A mention opens the panel, and so arrives before the composer is there.
  window.addEventListener('vts:agent-append-mention', (event) =>
    appendToDraft((event as CustomEvent<{ text?: string }>).detail?.text ?? ''),
  );
  // Outside clients read and write conversations also while the panel is closed.
  void import('../conversations/store.ts');
  // It stands open in most works, whose first picture shouldn't wait while its script is read.
  requestIdleCallback(() => void loadPanel());
}
