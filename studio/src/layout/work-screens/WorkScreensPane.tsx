/*
 * Shows a pane with three folding cards, of which at most one is open: the start screen and the
 * two endings. One state value names the open card; it changes when a heading is clicked or when
 * another part of the studio asks for a screen. Each ending card lists its scenes from the shown
 * work and passes them to EndingScreenSection. The start card draws a simple sketch and leads to
 * the stage editor.
 */
import { CircleCheck, type LucideIcon, Palette, Play, Undo2 } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useMemo, useState } from 'react';
import type { EndingType } from '#schema';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useShownWork, useWork } from '#studio/state/document/openWork.ts';
import { resolveLoadingScreenCoverUrl } from '#studio/state/export/loadingScreen.ts';
import { openStageEditor } from '#studio/state/view/openStageEditor.ts';
import { consumePendingWorkScreen, subscribeWorkScreenFocus, type WorkScreen } from '#studio/state/view/workScreens.ts';
import { listEndingScenes } from './endingScreens.ts';
import { EndingScreenSection } from './EndingScreenSection.tsx';

/** The three screens that frame a work: the loading page, the good ending and the bad one. */
export function WorkScreensPane() {
  const { t } = useLanguage();
  // The selector returns a constant, so the value tells only whether there is a work, whatever
  // that work contains.
  const hasWork = useWork(() => true);
  // Null means that all cards are folded.
  const [open, setOpen] = useState<WorkScreen | null>('start');
  // A layout effect, so that a requested card is opened before the browser paints and the start
  // card doesn't flash up first. It stands above the early return, as hooks must, so requests are
  // also served while no work is loaded.
  useLayoutEffect(() => {
    const serve = () => {
      const wanted = consumePendingWorkScreen();
      // Finding no request leaves the open card as it is. This matters because serve runs on mount
      // whether or not something was asked for, and twice under StrictMode in development.
      if (wanted) setOpen(wanted);
    };
    // Serves a request made before this pane was mounted, which the subscription below would miss.
    serve();
    // The function returned by the subscription is the effect's cleanup, so an unmounted pane
    // stops listening.
    return subscribeWorkScreenFocus(serve);
  }, []);
  if (!hasWork) return <p className="panel-empty">{t('left_sidebar.manifest.empty', '未加载项目')}</p>;

  // Builds the open state and toggle for one card. With 'good' open, toggling 'good' gives null
  // and folds it, while toggling 'bad' opens that card and folds 'good' in the same step.
  const opening = (screen: WorkScreen) => ({
    isOpen: open === screen,
    onToggle: () => setOpen(open === screen ? null : screen),
  });
  return (
    <div className="side-pane stacks-rows">
      <header className="side-pane-head">
        <h2>{t('left_sidebar.work_screens.title', '开始与结局')}</h2>
      </header>
      <div className="side-pane-body">
        <ScreenCard icon={Play} title={t('left_sidebar.work_screens.start', '开始画面')} {...opening('start')}>
          <StartScreenSection />
        </ScreenCard>
        <EndingCard
          variant="victory"
          icon={CircleCheck}
          title={t('left_sidebar.work_screens.good_short', '好结局')}
          {...opening('good')}
        />
        <EndingCard
          variant="failure"
          icon={Undo2}
          title={t('left_sidebar.work_screens.bad_short', '坏结局')}
          {...opening('bad')}
        />
      </div>
    </div>
  );
}

interface CardProps {
  icon: LucideIcon;
  title: string;
  isOpen: boolean;
  onToggle: () => void;
}

/**
 * The common frame of the cards. The meta text stands beside the title in the heading, so the
 * scene count doesn't depend on the card being open; the start card passes none.
 */
function ScreenCard({
  icon: Icon,
  title,
  meta,
  isOpen,
  onToggle,
  children,
}: CardProps & { meta?: string; children: ReactNode }) {
  return (
    <UnityComponent
      showChevron
      collapsed={!isOpen}
      onToggleCollapsed={onToggle}
      title={
        <span className="flex flex-wrap items-center gap-x-1.5 py-1">
          <Icon size={13} className="flex-none text-muted" />
          {title}
          <span className="truncate text-xs font-normal text-faint">{meta}</span>
        </span>
      }
    >
      {children}
    </UnityComponent>
  );
}

/**
 * Connects an ending type to its card. The card's title doubles as the type's name in the texts of
 * the section inside.
 */
function EndingCard({ variant, ...card }: CardProps & { variant: EndingType }) {
  const { t } = useLanguage();
  const work = useShownWork();
  // Kept until the work or the type changes, since finding the scenes walks through all chapters.
  // Without a work the list is empty and the count is 0.
  const scenes = useMemo(() => (work ? listEndingScenes(work, variant) : []), [work, variant]);
  return (
    <ScreenCard {...card} meta={t('left_sidebar.work_screens.scene_count', '{n} 个场景', { n: scenes.length })}>
      <EndingScreenSection variant={variant} typeLabel={card.title} scenes={scenes} />
    </ScreenCard>
  );
}

/**
 * Draws a sketch from plain elements, not the real stage, so changes to the loading stage's layout
 * don't show here, as the caption tells the user.
 */
function StartScreenSection() {
  const { t } = useLanguage();
  const label = t('left_sidebar.work_screens.start', '开始画面');
  // Without a cover URL the image is left out and the plain background shows.
  const cover = useWork(resolveLoadingScreenCoverUrl);
  // A landscape work gets the full width at 16:9. Any other gets a width of 150 at 9:16, about 267
  // high, which keeps the upright sketch from filling the pane.
  const isLandscape = useWork(({ main }) => main.meta.screenOrientation === 'landscape');
  return (
    <>
      <div
        role="img"
        aria-label={label}
        className="relative mx-auto grid max-w-full place-items-center overflow-hidden rounded-md border border-line bg-field"
        style={isLandscape ? { width: '100%', aspectRatio: '16 / 9' } : { width: 150, aspectRatio: '9 / 16' }}
      >
        {cover && <img src={cover} alt="" className="absolute inset-0 size-full object-cover brightness-60" />}
        <div className="relative flex w-3/5 flex-col items-center gap-1.5 text-2xs">
          {t('left_sidebar.work_screens.preview_loading', '加载中…')}
          <span className="h-0.5 w-full rounded-full bg-text/25">
            <span className="block h-full w-3/5 rounded-full bg-text" />
          </span>
          <span className="mt-1 rounded-full bg-accent px-3 py-0.5 whitespace-nowrap text-on-accent">
            {t('left_sidebar.work_screens.preview_start', '开始游戏')}
          </span>
        </div>
      </div>
      <p className="text-center text-2xs text-faint">
        {t('left_sidebar.work_screens.preview_caption', '示意图，实际以舞台排版为准')}
      </p>
      <p className="prop-status">
        {t(
          'left_sidebar.work_screens.start_tip',
          '玩家点击「开始」之前看到的封面、加载进度与开始按钮。封面默认取「作品与资产」作品卡片中设置的作品封面，也可在封面贴片上直接指定素材；屏幕方向在作品卡片中设置。',
        )}
      </p>
      <StudioButton
        variant="primary"
        onClick={() => openStageEditor({ targetType: 'loading', targetId: 'loading', targetLabel: label })}
      >
        <Palette />
        {t('left_sidebar.work_screens.edit_screen', '编辑画面')}
      </StudioButton>
    </>
  );
}
