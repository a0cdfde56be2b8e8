/** Mentions with "@" in the composer: the suggestions while typing, and the tokens that each mention costs. */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { MentionCandidate } from '#studio/core-api/mentions/provider.ts';
import { extractAtMentions } from '#studio/core-api/mentions/scan.ts';
import { useShownWork } from '#studio/state/document/openWork.ts';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { composerDraft, wantedCaret } from './draft.ts';

const RESOLVE_DELAY_MS = 120;
const FILE_KINDS = ['docs', 'code', 'help', 'assets'];

const loadMentions = async () => (await import('#studio/core-api/mentions/registry.ts')).MentionRegistry;

interface Offer {
  candidates: MentionCandidate[];
  active: number;
  /** The draft for which the suggestions are shown. They are outdated when the draft differs. */
  text: string;
  start: number;
  end: number;
}

interface Search {
  control: AbortController;
  /** Set when Enter or Tab is pressed during the search. Called if the search finds nothing to insert. */
  otherwise?: () => void;
}

export function useMentionOffers(draft: string, context: StudioExecutionContext | null) {
  const [drawnOffer, draw] = useState<Offer | null>(null);
  // The newest suggestions, for keys that are pressed before React has drawn them.
  const newest = useRef<Offer>(null);
  const running = useRef<Search>(null);
  const offer = drawnOffer?.text === draft ? drawnOffer : null;

  function setOffer(next: Offer | null) {
    newest.current = next;
    draw(next);
  }

  function close() {
    running.current?.control.abort();
    running.current = null;
    setOffer(null);
  }

  async function detect(text: string, end: number) {
    const start = text.slice(0, end).lastIndexOf('@');
    if (!context || start < 0 || /\s/.test(text.slice(start, end))) return close();
    running.current?.control.abort();
    const search: Search = (running.current = { control: new AbortController() });
    const { signal } = search.control;
    // The old suggestions stay until new ones are found, so that the list doesn't flicker at each key.
    setOffer(newest.current && { ...newest.current, text, start, end });
    const candidates = await loadMentions()
      .then((registry) => registry.search(text.slice(start, end), { ...context, signal }))
      .catch(() => []);
    if (signal.aborted) return;
    running.current = null;
    const found = candidates[0] ? { candidates, active: 0, text, start, end } : null;
    const otherwise = composerDraft.get() === text ? search.otherwise : undefined;
    if (found && otherwise) return insert(found, found.candidates[0]!);
    setOffer(found);
    otherwise?.();
  }

  function insert({ text, start, end }: Offer, { insertText }: MentionCandidate) {
    close();
    composerDraft.set(`${text.slice(0, start)}${insertText} ${text.slice(end)}`);
    wantedCaret.set(start + insertText.length + 1);
  }

  /** Handles a key for the list; false when the list has no use for it. Enter sends the draft if nothing was found. */
  function takeKey({ key, shiftKey }: KeyboardEvent, send: () => void): boolean {
    const isPick = (key === 'Enter' && !shiftKey) || key === 'Tab';
    // During a search the list still shows results for older letters, so the choice waits.
    if (isPick && running.current) {
      running.current.otherwise = () => key === 'Enter' && send();
      return true;
    }
    const found = newest.current;
    if (found?.text !== composerDraft.get()) return false;
    const { candidates, active } = found;
    const step = { ArrowDown: 1, ArrowUp: candidates.length - 1 }[key];
    if (step !== undefined) setOffer({ ...found, active: (active + step) % candidates.length });
    else if (isPick) insert(found, candidates[active]!);
    else if (key === 'Escape') close();
    else return false;
    return true;
  }

  const list = offer && (
    <ul role="listbox" className="agent-mentions" onMouseDown={(event) => event.preventDefault()}>
      {offer.candidates.map((candidate, index) => (
        <li
          key={candidate.id}
          ref={index === offer.active ? reveal : undefined}
          role="option"
          aria-selected={index === offer.active}
          onMouseMove={() => index !== offer.active && setOffer({ ...offer, active: index })}
          onClick={() => insert(offer, candidate)}
        >
          <span className="agent-tag">{candidate.kind}</span>
          <span className="truncate">{candidate.label}</span>
          <small className="flex-1 truncate">{candidate.description}</small>
        </li>
      ))}
    </ul>
  );
  return { list, detect, takeKey, close };
}

const reveal = (row: HTMLElement | null) => row?.scrollIntoView({ block: 'nearest' });

interface ResolvedMention {
  match: string;
  label: string;
  estimatedTokens: number;
}

export function useResolvedMentions(draft: string, context: StudioExecutionContext | null): ResolvedMention[] {
  const [resolved, setResolved] = useState<ResolvedMention[]>([]);
  const snapshot = useShownWork();
  const fromFiles = useRef(new Map<string, ResolvedMention>());
  useEffect(() => {
    const matches = extractAtMentions(draft);
    // Caches mentions of files, which may be long: each edit of the work runs this effect again.
    const known = (fromFiles.current = new Map([...fromFiles.current].filter(([match]) => matches.includes(match))));
    if (!context || !snapshot || matches.length === 0) return undefined;
    const resolution = new AbortController();
    const resolve = async () => {
      const unread = matches.filter((match) => !known.has(match)).join(' ');
      const read = await loadMentions()
        .then((registry) => registry.resolveMentionsFromText(unread, context))
        .then(
          ({ resolvedMentions }) => resolvedMentions,
          () => [],
        );
      if (resolution.signal.aborted) return;
      for (const mention of read) if (FILE_KINDS.includes(mention.kind)) known.set(mention.match, mention);
      setResolved(
        matches.flatMap((match) => known.get(match) ?? read.find((mention) => mention.match === match) ?? []),
      );
    };
    const timer = setTimeout(() => void resolve(), RESOLVE_DELAY_MS);
    return () => {
      clearTimeout(timer);
      resolution.abort();
    };
  }, [draft, context, snapshot]);
  return resolved.filter(({ match }) => draft.includes(match));
}
