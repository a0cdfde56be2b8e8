/*
 * Shows one view of the work at a time under a bar of tabs, with the console below if it is
 * visible. The active tab is local state, changed by a click or by the parent through `forceTab`,
 * and both ways report to `onTabChange`. `useTabs` describes the tabs, and that one list produces
 * both the buttons and the view containers. Apart from the blueprint, a view is mounted only while
 * it is active, so it loses its local state when the author switches away.
 */
import clsx from 'clsx';
import { Eye, Layers, Pencil, Sparkles } from 'lucide-react';
import { type ReactNode, useEffectEvent, useLayoutEffect, useState } from 'react';
import { IconFont } from '#studio/components/icons/IconFont.tsx';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { ViewBoundary } from '#studio/components/ViewBoundary.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { ViewportTab } from '#studio/state/view/viewState.ts';
import { IconChevronDown } from './frame.tsx';

export interface ViewportTabsProps {
  /**
   * This and the other nodes are elements made by the parent. Passing one doesn't mount it; that
   * happens when its tab renders it.
   */
  canvasNode: ReactNode;
  sandboxNode: ReactNode;
  starmapNode: ReactNode;
  previewNode: ReactNode;
  stageNode: ReactNode;
  mediaEditNode?: ReactNode;
  /**
   * This flag and the two below decide whether a tab is offered in the bar. They don't move the
   * author away from a tab that is already active.
   */
  hasPreviewAsset?: boolean;
  hasStageContext?: boolean;
  hasMediaEditAsset?: boolean;
  /** A tab that another part of the workbench asks for. */
  forceTab: ViewportTab | null;
  /**
   * The parent should set `forceTab` back to null here. Otherwise a second request for the same
   * tab looks unchanged and does nothing.
   */
  onForceTabConsumed: () => void;
  /** Called on every switch, also to the tab that is active already. */
  onTabChange: (tab: ViewportTab) => void;
  focusMode: boolean;
  onToggleFocus: () => void;
  consoleVisible: boolean;
  onToggleConsole: () => void;
  consoleNode?: ReactNode;
}

/** The middle of the workbench: one view of the work at a time, and the console below it. */
export function ViewportTabs(props: ViewportTabsProps) {
  const { forceTab, onForceTabConsumed, onTabChange, focusMode, onToggleFocus, consoleVisible } = props;
  const { t } = useLanguage();
  // Starts on the blueprint without a call to `onTabChange`, so the parent has to assume the same
  // start.
  const [activeTab, setActiveTab] = useState<ViewportTab>('blueprint');
  const tabs = useTabs(props);

  // Used for clicks. A requested tab takes the path below instead, because its report has to wait
  // until after the render.
  const switchTo = (tab: ViewportTab) => {
    setActiveTab(tab);
    onTabChange(tab);
  };
  // The last `forceTab` that was handled. Comparing with it makes a request count once, so the
  // author can switch away even while the prop keeps its value.
  const [requested, setRequested] = useState<ViewportTab | null>(null);
  // Setting state during the render makes React render again at once, so the old tab isn't painted
  // first. If `forceTab` goes from null to `play`, both states become `play` and the next pass
  // finds no difference. When it returns to null, only `requested` follows and `play` stays
  // active.
  if (forceTab !== requested) {
    setRequested(forceTab);
    if (forceTab) setActiveTab(forceTab);
  }
  // An effect event sees the latest callbacks without being a dependency. New callback functions
  // from the parent therefore don't report the same request again.
  const reportRequested = useEffectEvent((tab: ViewportTab) => {
    onTabChange(tab);
    onForceTabConsumed();
  });
  // The parent's callbacks may set state there, which is not allowed during this component's
  // render, so they wait for the commit. The switch is reported before the request is cleared.
  useLayoutEffect(() => {
    if (forceTab) reportRequested(forceTab);
  }, [forceTab]);

  // Names what a click will do, not the present state. `aria-pressed` on the button tells the
  // state.
  const focusTitle = focusMode
    ? t('viewport.focus.exit', '退出专注模式')
    : t('viewport.focus.enter', '专注模式：迷你化所有侧栏');
  return (
    <section className="viewport">
      <div className="viewport-bar" data-shows-selected>
        {tabs
          .filter(({ id, isOffered }) => isOffered || id === activeTab)
          .map(({ id, label, title, icon, hasAnchor }) => (
            <button
              key={id}
              type="button"
              className={clsx('viewport-tab', id === activeTab && 'is-active')}
              title={title ?? label}
              aria-label={label}
              aria-pressed={id === activeTab}
              data-hint-anchor={hasAnchor ? `viewport-tab-${id}` : undefined}
              onClick={() => switchTo(id)}
            >
              {icon}
              <span>{label}</span>
            </button>
          ))}
        <IconButton className="ml-auto" label={focusTitle} aria-pressed={focusMode} onClick={onToggleFocus}>
          <IconFont name={focusMode ? 'guanbiquanping' : 'quanping'} size={13} color="currentColor" />
        </IconButton>
      </div>
      <div className="viewport-body">
        {tabs.map(({ id, view }) => (
          <div key={id} className="viewport-view" hidden={id !== activeTab}>
            {/* The canvas stays mounted while another view is shown, so it keeps its position and loaded pictures. */}
            {(id === activeTab || id === 'blueprint') && <ViewBoundary>{view}</ViewBoundary>}
          </div>
        ))}
      </div>
      {consoleVisible && <ConsoleArea onToggle={props.onToggleConsole}>{props.consoleNode}</ConsoleArea>}
    </section>
  );
}

/**
 * Describes one tab for both the bar and the body. `id` links the button to its container and is
 * the value reported to the parent.
 */
interface Tab {
  id: ViewportTab;
  label: string;
  /** An explanation, where the label doesn't say enough. */
  title?: string;
  icon: ReactNode;
  /** Whether the bar has this tab while another one is active. The active tab is always in the bar. */
  isOffered: boolean;
  /**
   * Gives the button a `data-hint-anchor` such as `viewport-tab-play`, by which a hint can find
   * it.
   */
  hasAnchor?: boolean;
  view: ReactNode;
}

/**
 * Returns all six tabs on each render, also those not offered, because the body needs a container
 * for each. The order here is the order in the bar. The texts come from `useLanguage`, so this
 * must be called as a hook.
 */
function useTabs(props: ViewportTabsProps): Tab[] {
  const { sandboxNode, starmapNode, hasPreviewAsset, hasStageContext, hasMediaEditAsset } = props;
  const { t } = useLanguage();
  return [
    {
      id: 'blueprint',
      label: t('viewport.tab.blueprint', '蓝图'),
      icon: <IconFont name="zhanlvelantu" size={12} color="currentColor" />,
      isOffered: true,
      hasAnchor: true,
      view: props.canvasNode,
    },
    {
      id: 'play',
      label: t('viewport.tab.play', '试玩'),
      icon: <IconFont name="bofang" size={12} color="currentColor" />,
      isOffered: true,
      hasAnchor: true,
      view: sandboxNode,
    },
    {
      id: 'starmap',
      label: t('viewport.tab.starmap', '皮肤预览'),
      icon: <Sparkles size={12} />,
      isOffered: true,
      view: starmapNode,
    },
    {
      id: 'preview',
      label: t('viewport.tab.preview', '素材预览'),
      title: t('viewport.tab.preview_tip', '素材预览：查看单项媒体、文档或代码文件'),
      icon: <Eye size={12} />,
      isOffered: Boolean(hasPreviewAsset),
      view: props.previewNode,
    },
    {
      id: 'stage',
      label: t('viewport.tab.stage_editing', '画面排版'),
      icon: <Layers size={12} />,
      isOffered: Boolean(hasStageContext),
      view: props.stageNode,
    },
    {
      id: 'media-edit',
      label: t('viewport.tab.media_edit', '素材编辑'),
      title: t('viewport.tab.media_edit_tip', '素材编辑：裁剪 / 调色 / 滤镜 / 图层等像素级编辑'),
      icon: <Pencil size={12} />,
      isOffered: Boolean(hasMediaEditAsset),
      view: props.mediaEditNode,
    },
  ];
}

/**
 * The frame around the console's content. Null or undefined content gives the note that there is
 * no output. The negative tabIndex lets a click or a script focus the area but keeps it out of the
 * Tab order.
 */
function ConsoleArea({ onToggle, children }: { onToggle: () => void; children: ReactNode }) {
  const { t } = useLanguage();
  const hide = t('viewport.console.hide', '隐藏控制台');
  return (
    <div className="console-area" tabIndex={-1}>
      <div className="console-head">
        <span className="font-medium">{t('viewport.console.tab_console', '控制台')}</span>
        <span className="console-badge">OUTPUT</span>
        <IconButton className="ml-auto" label={hide} onClick={onToggle}>
          <IconChevronDown size={14} />
        </IconButton>
      </div>
      {children ?? <p className="console-empty">{t('viewport.console.no_output', '（暂无输出）')}</p>}
    </div>
  );
}
