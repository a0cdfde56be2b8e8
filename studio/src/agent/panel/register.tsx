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
  // Adds a mention from elsewhere to the draft, not to the composer: the panel may only just be opening.
  window.addEventListener('vts:agent-append-mention', (event) =>
    appendToDraft((event as CustomEvent<{ text?: string }>).detail?.text ?? ''),
  );
  // Loads the conversations for outside clients, even if the panel stays closed.
  void import('../conversations/store.ts');
  // Loads the panel's code when the page is idle, so that it doesn't delay the first drawing.
  requestIdleCallback(() => void loadPanel());
}
