/*
 * Searches the canvas nodes for the typed text and flies the view to one hit at a time. The hits
 * come from a deferred copy of the node list, and their joined ids tell whether the result has
 * changed, which is when the finder jumps to the first one. Enter and the arrow buttons share one
 * stepping function that wraps round at both ends. A jump marks the hit by a class on its node,
 * selects it in the shared view state and centres it. Closing removes the mark but leaves the
 * selection alone.
 */
import clsx from 'clsx';
import { ChevronDown, ChevronUp, Search, X } from 'lucide-react';
import { type KeyboardEvent, useDeferredValue, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { useComposedText } from '#studio/components/inputs/composedText.ts';
import { isComposing } from '#studio/components/keyboard.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useSignalStore } from '#studio/platform/signalStore.ts';
import { mapChanged, withFields } from '#studio/state/edits/records.ts';
import { useShortcutLabel } from '#studio/state/shortcuts/ShortcutProvider.tsx';
import { selectNodes } from '#studio/state/view/viewState.ts';
import { NODE_H, NODE_W } from '../graph/model.ts';
import { findNodes } from './finderMatches.ts';
import { FIT_VIEW } from './flowOptions.ts';
import type { FlowInstance, LiveCanvas } from './liveCanvas.ts';
import { chordHint } from './toolbar.tsx';

const HIT_ZOOM = 0.95;

function flyToNearby(flow: FlowInstance, x: number, y: number, zoom: number, duration: number): void {
  // A single coordinate that is NaN or infinite makes the view fit the whole graph instead, in at
  // most 200 ms: a requested 260 becomes 200.
  if ([x, y, zoom].every(Number.isFinite)) void flow.setCenter(x, y, { zoom, duration });
  else void flow.fitView({ ...FIT_VIEW, duration: Math.min(200, duration) });
}

/** Highlights the search's current hit, and no other node. */
function setSearchFocusedNode({ nodes }: LiveCanvas, nodeId: string | null): void {
  nodes.set((list) =>
    mapChanged(list, (node) => withFields(node, { className: node.id === nodeId ? 'is-search-focused' : undefined })),
  );
}

interface QuickFinderProps {
  canvas: LiveCanvas;
  open: boolean;
  onClose: () => void;
}

/** Finds nodes by their texts and moves the view from hit to hit. The query is kept while the finder is closed. */
export function CanvasQuickFinder({ canvas, open, onClose }: QuickFinderProps) {
  const { t } = useLanguage();
  const chord = useShortcutLabel('canvas.findNode');
  const nodes = useDeferredValue(useSignalStore(canvas.nodes));
  const [query, setQuery] = useState('');
  const typing = useComposedText(query, setQuery);
  const [currentIndex, setCurrentIndex] = useState(0);
  const field = useRef<HTMLInputElement>(null);
  const hits = useMemo(() => (open ? findNodes(nodes, query) : []), [open, nodes, query]);
  // A string compares by value. Marking a hit changes the node list and so can yield a new `hits`
  // array, but the same ids must not send the author back to the first hit.
  const hitIds = hits.map(({ id }) => id).join(',');

  // An index without a hit, such as 0 in an empty result, clears the mark and leaves view and
  // selection as they are.
  const goTo = (index: number) => {
    setCurrentIndex(index);
    const hit = hits[index];
    const flow = canvas.flow.get();
    setSearchFocusedNode(canvas, hit?.id ?? null);
    if (!hit || !flow) return;
    selectNodes([hit.id]);
    flyToNearby(flow, hit.position.x + NODE_W / 2, hit.position.y + NODE_H / 2, HIT_ZOOM, 260);
  };
  const step = (by: number) => {
    // Adding the length keeps the remainder from going negative: from index 0 of 3 hits, a step of
    // -1 gives (0 - 1 + 3) % 3 = 2, the last one.
    if (hits.length > 0) goTo((currentIndex + by + hits.length) % hits.length);
  };

  // Survives closing, so reopening with the same hits doesn't move the view.
  const shownHits = useRef('');
  // Reads the latest hits without being a dependency; `goTo` itself is new in each render and
  // would run the effect every time.
  const showFirst = useEffectEvent(() => goTo(0));
  useEffect(() => {
    if (!open || shownHits.current === hitIds) return;
    shownHits.current = hitIds;
    showFirst();
  }, [open, hitIds]);
  useEffect(() => {
    if (!open) return undefined;
    field.current?.focus();
    field.current?.select();
    // Runs on closing and on unmounting, so no mark stays behind on the canvas.
    return () => setSearchFocusedNode(canvas, null);
  }, [open, canvas]);

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and Escape belong to it and must neither step nor
    // close.
    if ((event.key !== 'Escape' && event.key !== 'Enter') || isComposing(event)) return;
    event.preventDefault();
    if (event.key === 'Escape') onClose();
    else step(event.shiftKey ? -1 : 1);
  };

  if (!open) return null;
  const [previous, next, close] = [
    t('canvas.search_prev', '上一个 (Shift+Enter)'),
    t('canvas.search_next', '下一个 (Enter)'),
    t('canvas.search_close', '关闭 (Esc)'),
  ];
  const iconButton = { variant: 'ghost', size: 'compact', className: 'is-icon' } as const;
  return (
    <div className="canvas-finder" role="search">
      <Search size={14} className="shrink-0 text-muted" />
      <input
        ref={field}
        className="min-w-0 flex-1 bg-transparent outline-none placeholder:text-faint"
        placeholder={t('canvas.search_placeholder', '查找节点/分支/台词/选项{hint}...', { hint: chordHint(chord) })}
        {...typing}
        onKeyDown={onKeyDown}
      />
      {query !== '' && (
        <span className={clsx('shrink-0 text-xs text-muted tabular-nums', hits.length === 0 && 'is-empty text-err')}>
          {hits.length > 0 ? `${currentIndex + 1}/${hits.length}` : t('common.no_match', '无结果')}
        </span>
      )}
      <StudioButton {...iconButton} title={previous} disabled={hits.length < 2} onClick={() => step(-1)}>
        <ChevronUp />
      </StudioButton>
      <StudioButton {...iconButton} title={next} disabled={hits.length < 2} onClick={() => step(1)}>
        <ChevronDown />
      </StudioButton>
      <StudioButton {...iconButton} title={close} onClick={onClose}>
        <X />
      </StudioButton>
    </div>
  );
}
