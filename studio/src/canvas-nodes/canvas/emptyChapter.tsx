/*
 * Detects a chapter without nodes, resets its view, and draws the hint with buttons for a first
 * scene or interaction. The hook and the component don't call each other: the hook's result can
 * tell a caller whether to show the hint, and the clicks go back through callbacks.
 */
import { Clapperboard, Split } from 'lucide-react';
import { useEffect } from 'react';
import type { PloqSnapshot } from '#schema';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getVisibleCanvasChapter } from '../graph/model.ts';
import type { FlowInstance } from './liveCanvas.ts';

/** Whether the chapter has no nodes. The view of an empty chapter is moved back to its origin. */
export function useEmptyChapterCanvas(snapshot: PloqSnapshot | null | undefined, flow: FlowInstance | null): boolean {
  const chapter = getVisibleCanvasChapter(snapshot);
  // A snapshot without a visible chapter counts as empty too.
  const isEmpty = !chapter || chapter.scenes.length + chapter.interactions.length === 0;
  // Runs when the chapter becomes empty or the flow instance arrives, not at each change of the
  // snapshot, so the author's own panning isn't undone by every render.
  useEffect(() => {
    if (isEmpty) void flow?.setViewport({ x: 0, y: 0, zoom: 1 });
  }, [isEmpty, flow]);
  return isEmpty;
}

/**
 * The component adds nothing to the story itself; the caller decides what each button makes and
 * where.
 */
interface EmptyStateProps {
  onAddScene: () => void;
  onAddInteraction: () => void;
}

export function CanvasChapterEmptyState({ onAddScene, onAddInteraction }: EmptyStateProps) {
  const { t } = useLanguage();
  return (
    <div className="canvas-chapter-empty">
      <div className="mb-2 flex items-center gap-2 text-muted" aria-hidden>
        <Clapperboard size={28} strokeWidth={1.5} />
        <span className="w-14 border-t border-dashed border-line-strong" />
        <Split size={28} strokeWidth={1.5} className="rotate-90" />
      </div>
      <h2 className="text-lg font-semibold">{t('canvas.empty_chapter_title', '这一章还是空白')}</h2>
      <p className="text-muted">{t('canvas.empty_chapter_hint', '双击画布即可新建，也能把素材直接拖进来')}</p>
      <div className="mt-3 flex gap-2">
        <StudioButton size="compact" className="canvas-chapter-empty__action--primary" onClick={onAddScene}>
          <Clapperboard />
          {t('canvas.empty_chapter_add_scene', '新建场景')}
        </StudioButton>
        <StudioButton size="compact" onClick={onAddInteraction}>
          <Split className="rotate-90" />
          {t('canvas.empty_chapter_add_interaction', '新建交互')}
        </StudioButton>
      </div>
    </div>
  );
}
