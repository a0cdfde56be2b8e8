/*
 * Shows the current chapter, durations, counts, items contributed through the registry, and the
 * user's credits. `StatusBar` takes the props for switching chapters for itself and passes the
 * rest on as the context, which decides which contributed items appear and becomes their props.
 * The chapter is a menu only if there is something to switch to, otherwise plain text. The credits
 * don't come through the props but from the auth session.
 */
import clsx from 'clsx';
import { BookOpen, ChevronUp } from 'lucide-react';
import { formatBalance } from '#studio/auth/amounts.ts';
import { useAuth } from '#studio/auth/session/context.ts';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { dialogRegistry, statusBarRegistry } from '#studio/registries/registries.ts';
import { useRegistry } from '#studio/registries/Registry.ts';
import type { StatusBarContext } from '#studio/registries/views.ts';
import { evaluateWhen } from '#studio/registries/when.ts';
import { LOW_CREDITS_THRESHOLD } from './frame.tsx';

export interface StatusBarProps {
  /** The numbers of nodes and connections in the selected chapter. */
  nodeCount: number;
  edgeCount: number;
  /**
   * Ready for display, as is the longest path's duration below. An empty string is shown as zero
   * seconds.
   */
  formattedTotalDuration: string;
  formattedMaxPathDuration: string;
  /**
   * Shown as plain text if there is no menu. In the menu's button it takes precedence over the
   * numbered name.
   */
  currentChapterLabel?: string | null;
  /**
   * The menu needs at least two chapters and `onSelectChapter`. With one chapter, or without the
   * callback, just the label is shown.
   */
  chapters?: readonly { title?: string; label?: string }[] | null;
  /**
   * Counts from 0, while the displayed chapter numbers count from 1.
   */
  selectedChapterIndex?: number;
  onSelectChapter?: (index: number) => void;
  projectName: string;
  saved?: boolean;
}

/** The strip along the bottom of the workbench. */
export function StatusBar({ chapters, selectedChapterIndex = 0, onSelectChapter, ...context }: StatusBarProps) {
  const { t } = useLanguage();
  // `context` holds all props except the three taken out above, so a prop added to StatusBarProps
  // also reaches the contributed items.
  const { nodeCount, edgeCount, currentChapterLabel } = context;
  const zero = t('statusbar.zero_seconds', '0秒');
  const durationTip = `${t('statusbar.total_duration_tip', '项目蓝图所有场景节点时长总和')}；${t('statusbar.longest_path', '最长线')} ${context.formattedMaxPathDuration || zero}`;
  return (
    <footer className="status-bar">
      {chapters && chapters.length > 1 && onSelectChapter ? (
        <ChapterSwitcher {...{ chapters, selectedChapterIndex, onSelectChapter, currentChapterLabel }} />
      ) : (
        currentChapterLabel && (
          <span className="status-item min-w-0" title={t('statusbar.chapter_current_tip', '当前所在章节')}>
            <b className="truncate">{currentChapterLabel}</b>
          </span>
        )
      )}
      <span className="status-item" title={durationTip}>
        {t('statusbar.total_duration', '总时长')} <b>{context.formattedTotalDuration || zero}</b>
      </span>
      <span className="status-item">
        {t('statusbar.node', '节点')} <b>{nodeCount}</b>
      </span>
      <span className="status-item">
        {t('statusbar.edge', '连线')} <b>{edgeCount}</b>
      </span>
      <span className="flex-1" />
      <ContributedItems context={context} />
      <CreditsItem />
    </footer>
  );
}

/**
 * The props after the check in `StatusBar`: chapters, index and callback are certain to be there,
 * so the switcher needs no checks of its own. The label may still be missing.
 */
type ChapterSwitcherProps = Required<Pick<StatusBarProps, 'selectedChapterIndex' | 'onSelectChapter'>> & {
  chapters: NonNullable<StatusBarProps['chapters']>;
  currentChapterLabel: StatusBarProps['currentChapterLabel'];
};

function ChapterSwitcher({
  chapters,
  selectedChapterIndex,
  onSelectChapter,
  currentChapterLabel,
}: ChapterSwitcherProps) {
  const { t } = useLanguage();
  // The name of a chapter that has no other: index 0 gives chapter 1.
  const numbered = (index: number) => t('statusbar.chapter_n', '第 {n} 章', { n: index + 1 });
  return (
    <DropdownMenu
      side="top"
      align="start"
      minWidth={200}
      trigger={
        <button
          type="button"
          className="status-item min-w-0"
          title={t('statusbar.chapter_switch_tip', '点击快速切换章节')}
        >
          <b className="truncate">{currentChapterLabel || numbered(selectedChapterIndex)}</b>
          <ChevronUp size={12} />
        </button>
      }
      items={chapters.map(({ title, label }, index) => {
        // Compared by position, not by title, so two chapters with the same title don't both
        // appear as the current one.
        const isSelected = index === selectedChapterIndex;
        // The id carries the position. Picking `ch-2` cuts off the three characters of `ch-` and
        // calls `onSelectChapter(2)`, so the prefix here and the one in `onPick` must stay the
        // same.
        return {
          id: `ch-${index}`,
          label: t('statusbar.chapter_item', '第 {n} 章：{title}', {
            n: index + 1,
            title: title || label || numbered(index),
          }),
          icon: <BookOpen className={clsx(isSelected && 'text-accent')} />,
          hint: isSelected && t('statusbar.chapter_current', '当前'),
        };
      })}
      onPick={(id) => onSelectChapter(Number(id.slice('ch-'.length)))}
    />
  );
}

/**
 * Shows the registered items whose `when` condition holds for the context, by ascending `order`.
 * The sort is stable, so items of equal order stay in the order the registry gives them.
 */
function ContributedItems({ context }: { context: StatusBarContext }) {
  return useRegistry(statusBarRegistry)
    .getAll()
    .filter(({ when }) => evaluateWhen(when, context))
    .toSorted((a, b) => a.order - b.order)
    .map(({ id, render: Item }) => <Item key={id} {...context} />);
}

/**
 * Shows nothing while no user is signed in. The hooks come before that return because React needs
 * them to run in the same order on each render.
 */
function CreditsItem() {
  const { t } = useLanguage();
  const { user, refreshUser } = useAuth();
  if (!user) return null;
  // A missing amount counts as 0 and so gets the warning colour. The comparison is strict: 99
  // warns, 100 doesn't.
  const credits = user.credits ?? 0;
  const tip = t('statusbar.credits_tip', '可用积分: {credits} 积分 | 累计消耗: {used} 积分（点击查看积分明细）', {
    credits: formatBalance(credits),
    used: formatBalance(user.creditsUsedTotal ?? 0),
  });
  // The refresh isn't awaited, so the dialog opens at once and the amounts in the bar follow when
  // the user data has arrived.
  const openLedger = () => {
    void refreshUser();
    dialogRegistry.open('builtin.dialog.creditsLedger', { onCancel: () => undefined });
  };
  return (
    <button type="button" className="status-item" title={tip} onClick={openLedger}>
      {t('statusbar.credits', '可用积分')}{' '}
      <b className={clsx(credits < LOW_CREDITS_THRESHOLD && 'text-warn')}>{formatBalance(credits)}</b>
    </button>
  );
}
