/*
 * Turns the shown chapter into a three-step checklist and remembers for the current user whether
 * it is still wanted. The hook reads one hint from the onboarding state and offers two callbacks
 * that write it, while the checklist only calls the callbacks it is given. The ticks are not
 * stored here: they are read from the visible chapter of each new snapshot. When all three hold at
 * once, the checklist renders nothing and reports completion from an effect.
 */
import clsx from 'clsx';
import { Check, Film, MousePointerClick, Split, X } from 'lucide-react';
import { type ReactNode, useCallback, useEffect, useMemo, useSyncExternalStore } from 'react';
import type { PloqSnapshot } from '#schema';
import { useUserStorage } from '#studio/auth/session/userStorage.ts';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { readFirstFlow } from '#studio/settings/onboarding/firstFlow.ts';
import {
  CANVAS_CHECKLIST_HINT_ID,
  isHintOver,
  loadOnboardingState,
  markHintDismissed,
  markHintDone,
  subscribeOnboardingState,
} from '#studio/settings/onboarding/state.ts';
import { getVisibleCanvasChapter } from '../graph/model.ts';

/** Whether the author has finished or dismissed the first steps, which is remembered for each account. */
export function useCanvasOnboardingGate() {
  const { userId } = useUserStorage();
  // React compares the results of this function with Object.is, so it has to return a plain
  // verdict and not the loaded state. It is created anew in each render, which makes a change of
  // account show at once.
  const isOver = () => isHintOver(loadOnboardingState(userId), CANVAS_CHECKLIST_HINT_ID);
  return {
    onboardingDismissed: useSyncExternalStore(subscribeOnboardingState, isOver),
    dismissOnboarding: useCallback(() => void markHintDismissed(CANVAS_CHECKLIST_HINT_ID, userId), [userId]),
    handleOnboardingComplete: useCallback(() => void markHintDone(CANVAS_CHECKLIST_HINT_ID, userId), [userId]),
  };
}

interface CanvasOnboardingProps {
  snapshot: PloqSnapshot;
  onAddScene: () => void;
  onDismiss: () => void;
  onComplete: () => void;
}

/** A checklist of first steps for new authors. Each step is ticked off once the chapter shows that it is done. */
export function CanvasOnboarding({ snapshot, onAddScene, onDismiss, onComplete }: CanvasOnboardingProps) {
  const { t } = useLanguage();
  const { hasScene, hasVideo, hasBranch } = useMemo(() => readFirstFlow(getVisibleCanvasChapter(snapshot)), [snapshot]);
  const isComplete = hasScene && hasVideo && hasBranch;
  // Completion is reported after rendering, because it may write to a store that other components
  // are subscribed to. A new `onComplete` while the steps are complete runs this again, so callers
  // should pass a stable callback, as the hook's memoized one is.
  useEffect(() => {
    if (isComplete) onComplete();
  }, [isComplete, onComplete]);

  // Hides the list in the same render that finds the last step done, without waiting for the
  // parent to react.
  if (isComplete) return null;
  const dismiss = t('onboarding.dismiss', '不再提示');
  return (
    <section className="canvas-onboarding">
      <header className="flex items-center justify-between gap-2">
        <h2 className="text-base font-semibold">{t('onboarding.title', '先跑通一条链路')}</h2>
        <IconButton label={dismiss} onClick={onDismiss}>
          <X />
        </IconButton>
      </header>
      <ol className="mt-2 flex flex-col gap-2">
        <Step isDone={hasScene} icon={<Film size={14} />} text={t('onboarding.step_scene', '新建一个场景节点')}>
          <StudioButton size="compact" onClick={onAddScene}>
            {t('onboarding.step_scene_action', '立即新建')}
          </StudioButton>
        </Step>
        <Step
          isDone={hasVideo}
          icon={<MousePointerClick size={14} />}
          text={t('onboarding.step_video', '在空场景上选取视频，或把视频拖进去')}
        />
        <Step
          isDone={hasBranch}
          icon={<Split size={14} className="rotate-90" />}
          text={t('onboarding.step_branch', '从右侧锚点拖出连线，新建交互分支')}
        />
      </ol>
    </section>
  );
}

function Step({
  isDone,
  icon,
  text,
  children,
}: {
  isDone: boolean;
  icon: ReactNode;
  text: string;
  /**
   * An action for the step, which disappears once the step is done.
   */
  children?: ReactNode;
}) {
  return (
    <li className={clsx('flex min-h-control-sm items-center gap-2', isDone && 'is-done text-muted')}>
      <span className={clsx('flex', isDone ? 'text-ok' : 'text-muted')}>{isDone ? <Check size={14} /> : icon}</span>
      <span className="flex-1">{text}</span>
      {!isDone && children}
    </li>
  );
}
