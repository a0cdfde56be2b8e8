/*
 * Draws the search field of the chat with its match counter and buttons. It holds no matches or
 * cursor itself: stepping and closing go to the search object it is given, and the counter is
 * drawn from that object.
 */
import { ChevronDown, ChevronUp, Search, X } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import { useComposedText } from '#studio/components/inputs/composedText.ts';
import { isComposing } from '#studio/components/keyboard.ts';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { AgentChatSearch } from './useAgentChatSearch.ts';

export function AgentChatSearchBar({ search }: { search: AgentChatSearch }) {
  const { t } = useLanguage();
  const typing = useComposedText(search.searchQuery, search.updateQuery);
  // Also caps the counter: with the cursor at 4 and 3 matches left it shows 3/3, not 5/3.
  const count = search.matches.length;
  const label = t('agent_sidebar.search_placeholder', '搜索聊天记录…');
  const onKeyDown = (event: KeyboardEvent) => {
    // Enter during composition, as with Chinese input, confirms characters and must not step to a
    // match.
    if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    event.stopPropagation();
    // Enter goes to the next match, Shift+Enter to the one before.
    if (event.key === 'Escape') search.closeSearch();
    else search.stepMatch(event.shiftKey ? -1 : 1);
  };
  return (
    <div className="agent-subhead agent-search" role="search">
      <Search />
      <input autoFocus {...typing} placeholder={label} aria-label={label} onKeyDown={onKeyDown} />
      <small>
        {count > 0 ? `${Math.min(search.matchCursor + 1, count)}/${count}` : t('agent_sidebar.search_empty', '无匹配')}
      </small>
      <IconButton
        label={t('agent_sidebar.search_prev', '上一个匹配')}
        disabled={!count}
        onClick={() => search.stepMatch(-1)}
      >
        <ChevronUp />
      </IconButton>
      <IconButton
        label={t('agent_sidebar.search_next', '下一个匹配')}
        disabled={!count}
        onClick={() => search.stepMatch(1)}
      >
        <ChevronDown />
      </IconButton>
      <IconButton label={t('agent_sidebar.search_close', '关闭搜索')} onClick={search.closeSearch}>
        <X />
      </IconButton>
    </div>
  );
}
