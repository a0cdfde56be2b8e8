/*
 * Holds the state of the search in a chat: whether it is open, the typed query and the cursor
 * among the matches. The query reaches `matches` through a deferred value, so typing needn't wait
 * for a long chat to be searched. The scrolling itself is left to `scrollToMessage`, and the
 * shortcut works only while the panel has the focus.
 */
import { type RefObject, useDeferredValue, useEffect, useMemo, useState } from 'react';
import { useWindowDocument } from '#studio/components/windowDocument.ts';
import { agentChatSearchTracker } from '#studio/registries/signals/trackers.ts';
import { useShortcut } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import type { AgentUiMessage } from '../../conversations/records.ts';
import { findChatMatches } from './chatText.ts';

export type AgentChatSearch = ReturnType<typeof useAgentChatSearch>;

const CLOSED = { searchOpen: false, searchQuery: '', matchCursor: 0 };

export function useAgentChatSearch(
  messages: readonly AgentUiMessage[],
  isDetached: boolean,
  pane: RefObject<HTMLElement | null>,
  scrollToMessage: (index: number) => void,
) {
  const { window } = useWindowDocument();
  const [state, setState] = useState(CLOSED);
  const activeQuery = useDeferredValue(state.searchQuery);
  const matches = useMemo(() => findChatMatches(messages, activeQuery), [messages, activeQuery]);

  const openSearch = () => {
    setState({ ...state, searchOpen: true, matchCursor: 0 });
    // On the first opening the input may not be drawn yet, and nothing is selected. When the
    // search is already open, this selects the old query so that typing replaces it.
    pane.current?.querySelector<HTMLInputElement>('[role=search] input')?.select();
    agentChatSearchTracker.markUsed();
  };
  useShortcut('agent.findInChat', openSearch, { enabled: useHasFocus(pane, isDetached) });

  return {
    ...state,
    activeQuery,
    matches,
    filterMode: state.searchOpen && activeQuery.trim() !== '',
    openSearch,
    closeSearch: () => setState(CLOSED),
    updateQuery: (searchQuery: string) => setState({ ...state, searchQuery, matchCursor: 0 }),
    stepMatch(direction: 1 | -1) {
      // `matches` may be those of an older query, so the current one is searched again.
      const found = findChatMatches(messages, state.searchQuery);
      if (found.length === 0) return;
      // Adding the length keeps the remainder from being negative: with 3 matches, a step back
      // from 0 gives (0 - 1 + 3) % 3 = 2.
      const matchCursor = (state.matchCursor + direction + found.length) % found.length;
      setState({ ...state, matchCursor });
      scrollToMessage(found[matchCursor]!);
    },
    locateMessage(index: number) {
      setState(CLOSED);
      // Scrolls a frame later, so that the closing, which turns `filterMode` off, can be rendered
      // first.
      window.requestAnimationFrame(() => scrollToMessage(index));
    },
  };
}

/** Whether the panel has the focus. If it has a window of its own, the whole window counts. */
function useHasFocus(pane: RefObject<HTMLElement | null>, isDetached: boolean): boolean {
  const { window, document } = useWindowDocument();
  const [hasFocus, setHasFocus] = useState(false);
  useEffect(() => {
    const look = () =>
      setHasFocus(isDetached ? document.hasFocus() : Boolean(pane.current?.contains(document.activeElement)));
    // `focus` and `blur` don't bubble, so here they tell of the window itself; `focusin` and
    // `focusout` tell of the elements in it.
    const events = ['focusin', 'focusout', 'focus', 'blur'];
    for (const name of events) window.addEventListener(name, look);
    // No event reports a focus that was there before the listeners, so it is read once here.
    look();
    return () => events.forEach((name) => window.removeEventListener(name, look));
  }, [pane, isDetached, window, document]);
  return hasFocus;
}
