/*
 * Shows the chapters as a list of buttons and turns clicks, drags, right-clicks and arrow keys
 * into calls to the parent. The order belongs to the parent: a drop or an Alt+arrow only reports
 * two indexes, and the rows follow `chapters`. The list's own state is the dragged row and the row
 * under it, which choose the marker classes and are cleared together. A separate hook scrolls
 * selected and added rows into view.
 */
import clsx from 'clsx';
import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { chapterHeading } from './chapterTexts.ts';
import type { StoryChaptersSectionProps } from './StoryChaptersSection.tsx';

interface ChapterListProps extends Pick<
  StoryChaptersSectionProps,
  'chapters' | 'selectedChapterIndex' | 'onSelectChapter' | 'onReorderChapter'
> {
  /**
   * `at` is in window coordinates and already leaves room for the menu.
   */
  onOpenMenu: (unitId: string, at: { x: number; y: number }) => void;
}

/** Space kept free for the menu, so that it doesn't open past the right or bottom edge of the window. */
const MENU_ROOM = { width: 184, height: 132 };

/** A row for each chapter: a click opens it, dragging moves it. The arrow keys move the focus, with Alt the chapter. */
export function ChapterList(props: ChapterListProps) {
  const { chapters, selectedChapterIndex, onSelectChapter, onReorderChapter, onOpenMenu } = props;
  const { t } = useLanguage();
  const list = useRef<HTMLOListElement>(null);
  const [dragged, setDragged] = useState<number | null>(null);
  const [target, setTarget] = useState<number | null>(null);
  const canMove = chapters.length > 1 && Boolean(onReorderChapter);
  useRowsInView(list, selectedChapterIndex, chapters.length);

  // Runs on a drop and at the end of the drag, so a cancelled drag clears its marks too.
  const endDrag = () => {
    setDragged(null);
    setTarget(null);
  };
  const openMenu = (event: MouseEvent, unitId: string) => {
    event.preventDefault();
    // In a window 1000 pixels wide, a click at 950 gives x = 816, which is 1000 - 184.
    onOpenMenu(unitId, {
      x: Math.min(event.clientX, window.innerWidth - MENU_ROOM.width),
      y: Math.min(event.clientY, window.innerHeight - MENU_ROOM.height),
    });
  };
  const handleKey = (event: KeyboardEvent, index: number) => {
    // Other keys add 0 and return on the next line, so they keep their usual effect.
    const next = index + ({ ArrowUp: -1, ArrowDown: 1 }[event.key] ?? 0);
    if (next === index) return;
    event.preventDefault();
    // Keeps the key from the canvas, which would move its nodes.
    event.stopPropagation();
    // Past either end nothing moves, but the key has already been used up.
    if (!chapters[next]) return;
    // Button and chapter indexes agree because each row has exactly one button. A held Alt+arrow
    // moves the chapter one place only.
    if (!event.altKey) list.current?.querySelectorAll('button')[next]?.focus();
    else if (!event.repeat) onReorderChapter?.(index, next);
  };
  return (
    <ol ref={list} className="chapter-list" data-canvas-keys data-hint-anchor="chapter-scene-covers">
      {chapters.map(({ unitId, label, title, scenes }, index) => (
        <li
          key={unitId}
          className={clsx(
            index === dragged && 'is-dragged',
            dragged !== null && index === target && (index < dragged ? 'is-target-above' : 'is-target-below'),
          )}
          draggable={canMove}
          onDragStart={({ dataTransfer }) => {
            dataTransfer.effectAllowed = 'move';
            // The drop doesn't read this text. It takes the index from `dragged`.
            dataTransfer.setData('text/plain', String(index));
            setDragged(index);
          }}
          onDragOver={(event) => {
            // Without `preventDefault` the browser allows no drop, so the dragged row itself and
            // things dragged from elsewhere are refused.
            if (dragged === null || index === dragged) return;
            event.preventDefault();
            setTarget(index);
          }}
          onDrop={(event) => {
            event.preventDefault();
            if (dragged !== null && index !== dragged) onReorderChapter?.(dragged, index);
            endDrag();
          }}
          onDragEnd={endDrag}
        >
          <button
            type="button"
            aria-current={index === selectedChapterIndex}
            title={`${label} · ${title} (${unitId})`}
            onClick={() => onSelectChapter(index)}
            onContextMenu={(event) => openMenu(event, unitId)}
            onKeyDown={(event) => handleKey(event, index)}
          >
            <span className="chapter-number">{String(index + 1).padStart(2, '0')}</span>
            <span className="chapter-heading">{chapterHeading({ label, title }, index, t)}</span>
            <span
              className="chapter-scenes"
              title={t('left_sidebar.outline.scene_count', '{count} 个场景', { count: scenes.length })}
            >
              {scenes.length}
            </span>
          </button>
        </li>
      ))}
    </ol>
  );
}

/** Scrolls the selected row into view, and a newly added one. */
function useRowsInView(list: React.RefObject<HTMLOListElement | null>, selectedIndex: number, count: number): void {
  // Starts at the first count, so mounting doesn't scroll to the last row. Removals are recorded
  // too: after 5 to 4, a new fifth chapter scrolls again.
  const lastCount = useRef(count);
  useEffect(() => {
    list.current?.children[selectedIndex]?.scrollIntoView({ block: 'nearest' });
  }, [list, selectedIndex]);
  useEffect(() => {
    if (count > lastCount.current) list.current?.lastElementChild?.scrollIntoView({ block: 'nearest' });
    lastCount.current = count;
  }, [list, count]);
}
