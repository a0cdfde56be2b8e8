/*
 * Draws the bar above the viewport, with the target menu first and the Escape, background and
 * reload buttons at the far end. It keeps no state of its own. Background and reload go to the
 * parent's callbacks, while a new target is written straight to the shared selection, from which
 * the parent reads it. Picking the entry that is already chosen does nothing.
 */
import { Contrast, RefreshCw } from 'lucide-react';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { RenderSourceTrigger } from '#studio/layout/player-shell/RenderSourceSelect.tsx';
import { describeRenderTarget, type RenderTargetEntry } from '#studio/layout/player-shell/renderTargets.ts';
import { moduleInspectorTracker } from '#studio/registries/signals/usageFlags.ts';
import { selectRenderTarget } from '#studio/state/view/renderTarget.ts';

/**
 * The keys are what gets stored as the user's choice, so a renamed key turns a saved choice back
 * into 'neutral'. The values are only fallback labels.
 */
export const VIEWPORT_BACKGROUNDS = { neutral: '中性深灰', black: '纯黑', white: '纯白', checker: '透明棋盘' };

interface ViewportShellBarProps {
  targets: RenderTargetEntry[];
  target: string;
  background: keyof typeof VIEWPORT_BACKGROUNDS;
  /**
   * Gets the bare id from the menu, so the type is a plain string and the parent narrows it.
   */
  onBackgroundChange: (background: string) => void;
  onReload: () => void;
  /** Opens the Escape key's dialog. If absent, the bar has no button for it. */
  onEscape: (() => void) | undefined;
}

/** Chooses what the viewport shows, and the background. */
export function ViewportShellBar({
  targets,
  target,
  background,
  onBackgroundChange,
  onReload,
  onEscape,
}: ViewportShellBarProps) {
  const { t } = useLanguage();
  const text = (key: string, fallback: string) => t(`starchart.viewport.${key}`, fallback);
  // The key 'black', for instance, is labelled by `starchart.viewport.bg_black`, with the value
  // above as the fallback.
  const backgrounds = Object.entries(VIEWPORT_BACKGROUNDS).map(([id, label]) => ({
    id,
    label: text(`bg_${id}`, label),
    hint: id === background ? text('bg_current', '当前') : undefined,
  }));
  return (
    <div className="skin-bar flex-nowrap">
      <DropdownMenu
        items={targets}
        onPick={(picked) => picked !== target && switchTarget(picked)}
        trigger={
          <RenderSourceTrigger
            label={describeRenderTarget(targets, target)}
            title={text('select_module', '选择此视口渲染的模块')}
            data-hint-anchor="viewport-module-selector"
          />
        }
      />
      <div className="skin-bar-group ml-auto flex-none">
        {onEscape && (
          <StudioButton
            variant="ghost"
            size="compact"
            title={text('escape_trigger', '弹出 Esc 挂载的弹窗（未注册时弹默认确认）')}
            onClick={onEscape}
          >
            {text('target_escape_dialog', 'Esc 弹窗')}
          </StudioButton>
        )}
        <DropdownMenu
          align="end"
          minWidth={160}
          items={backgrounds}
          onPick={(picked) => picked !== background && onBackgroundChange(picked)}
          trigger={
            <StudioButton
              variant="ghost"
              size="compact"
              title={text('bg_menu', '切换皮肤预览视口底色（记忆选择）')}
              data-hint-anchor="viewport-bg-switcher"
            >
              <Contrast />
              {backgrounds.find(({ id }) => id === background)?.label}
            </StudioButton>
          }
        />
        <StudioButton
          variant="ghost"
          size="compact"
          title={text('reload_hint', '重新载入当前模块（重挂渲染宿主与扩展运行会话）')}
          data-hint-anchor="viewport-reload"
          onClick={onReload}
        >
          <RefreshCw />
          {text('reload', '重新载入')}
        </StudioButton>
      </div>
    </div>
  );
}

/**
 * Both prefix tests can apply to one target. An id with the longer prefix is counted as official
 * use and also asks for the inspector panel, any other 'ext:' id only asks for the panel, and
 * 'controlBar' does neither.
 */
function switchTarget(target: string): void {
  // Comes first because `dispatchEvent` runs its listeners at once, and by then the new target
  // should already be selected.
  selectRenderTarget(target);
  moduleInspectorTracker.markModuleTargetSwitched();
  if (target.startsWith('ext:ext.vantoro.')) moduleInspectorTracker.markOfficialInspectUsed();
  if (target.startsWith('ext:')) {
    window.dispatchEvent(new CustomEvent('vts:open-left-panel', { detail: { panelId: 'builtin.panel.inspector' } }));
  }
}
