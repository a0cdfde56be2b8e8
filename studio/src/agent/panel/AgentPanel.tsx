import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { isComposing } from '#studio/components/keyboard.ts';
import { useWindowDocument } from '#studio/components/windowDocument.ts';
import { agentBridgeDispatcher } from '#studio/core-api/agent-bridge/dispatcher.ts';
import { useWork } from '#studio/state/document/openWork.ts';
import { isKeyOfField, reserveEscape } from '#studio/state/shortcuts/dispatch.ts';
import { useAgentSession } from '../task/useAgentSession.ts';
import { AgentConfirmBar } from './AgentConfirmBar.tsx';
import { AgentSessionHeader, TurnNavigator } from './AgentSessionHeader.tsx';
import { AgentSessionList } from './AgentSessionList.tsx';
import { createBridgeHost } from './bridgeHost.ts';
import { AgentComposer } from './composer/AgentComposer.tsx';
import { composerDraft } from './composer/draft.ts';
import { AgentChatSearchBar } from './messages/AgentChatSearchBar.tsx';
import { AgentMessageList } from './messages/AgentMessageList.tsx';
import { ChatScroller } from './messages/ChatScroller.ts';
import { useAgentChatSearch } from './messages/useAgentChatSearch.ts';
import { useAgentSettings } from './settings.ts';
import './panel.css';

const WIDE_WINDOW_PX = 720;

export interface AgentPanelProps {
  isDetached?: boolean;
  onDetachPanel?: () => void;
}

/** The chat with the agent. Its tasks and conversations live outside it, and go on when it is closed. */
export function AgentPanel({ isDetached = false, onDetachPanel }: AgentPanelProps) {
  const choices = useAgentSettings();
  const session = useAgentSession(choices.settings);
  const { messages, running, send, steer, stop, switchSession } = session;
  const disabled = !useWork(() => true);
  const pane = useRef<HTMLDivElement>(null);
  const [scroller] = useState(() => new ChatScroller());
  const search = useAgentChatSearch(messages, isDetached, pane, scroller.scrollToMessage);
  const isWide = useIsWideWindow();

  useEffect(
    () => agentBridgeDispatcher.registerHost(createBridgeHost({ send, steer, switchSession })),
    [send, steer, switchSession],
  );
  useEscapeToStop(running, stop);

  const sendDraft = useCallback(() => {
    const text = composerDraft.get().trim();
    if (!text) return;
    scroller.follow();
    void send(text, { onAccepted: () => composerDraft.set((draft) => (draft.trim() === text ? '' : draft)) });
  }, [scroller, send]);

  return (
    <div className="agent-panel">
      {isDetached && isWide && <AgentSessionList session={session} />}
      <div ref={pane} className="agent-pane">
        <AgentSessionHeader session={session} onOpenSearch={search.openSearch} onDetach={onDetachPanel} />
        {search.searchOpen ? (
          <AgentChatSearchBar search={search} />
        ) : (
          <TurnNavigator messages={messages} scroller={scroller} />
        )}
        <AgentMessageList session={session} search={search} scroller={scroller} disabled={disabled} />
        <AgentConfirmBar
          items={session.pendingConfirmations}
          allowRememberForSession={choices.settings.approvalsReviewer !== 'user'}
          onResolve={session.resolvePending}
        />
        <AgentComposer
          {...choices}
          sessionId={session.activeSessionId}
          messageCount={messages.length}
          totalCostCredits={session.activeSession.totalCostCredits}
          queuedCount={messages.filter(({ queueState }) => queueState === 'queued').length}
          running={running}
          compacting={session.compacting}
          disabled={disabled}
          onSend={sendDraft}
          onStop={stop}
          onCompactSession={session.compactSession}
        />
      </div>
    </div>
  );
}

function useIsWideWindow(): boolean {
  const { window } = useWindowDocument();
  const subscribe = useCallback(
    (listener: () => void) => {
      window.addEventListener('resize', listener);
      return () => window.removeEventListener('resize', listener);
    },
    [window],
  );
  return useSyncExternalStore(subscribe, () => window.innerWidth >= WIDE_WINDOW_PX);
}

/** Stops the task on Escape, unless a field, a menu or a dialog takes the key. */
function useEscapeToStop(running: boolean, stop: () => void): void {
  const { window, document } = useWindowDocument();
  useEffect(() => {
    if (!running) return undefined;
    let wasLayerOpen = false;
    // Open layers are looked up in the capture phase: when the key bubbles, it has closed the layer already.
    const noteLayers = () =>
      (wasLayerOpen = Boolean(document.querySelector('[role=dialog], [role=alertdialog], [role=menu]')));
    const stopOnEscape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || wasLayerOpen || isComposing(event)) return;
      if (isKeyOfField(event)) return;
      event.preventDefault();
      stop();
    };
    window.addEventListener('keydown', noteLayers, true);
    window.addEventListener('keydown', stopOnEscape);
    const release = reserveEscape(window);
    return () => {
      release();
      window.removeEventListener('keydown', noteLayers, true);
      window.removeEventListener('keydown', stopOnEscape);
    };
  }, [running, stop, window, document]);
}
