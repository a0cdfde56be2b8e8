/** Which part of the player the skin preview shows. The inspector beside it shows this part's settings. */
import type { ModuleProgress } from '#core';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import { createSignalStore, useSignalStore } from '#studio/platform/signalStore.ts';

export const RENDER_TARGET_BUILTINS = [
  { id: 'starchart', labelKey: 'starchart.viewport.target_starchart', label: '星路图' },
  { id: 'chapterList', labelKey: 'starchart.viewport.target_chapter_list', label: '章节列表' },
  { id: 'entryPage', labelKey: 'starchart.viewport.target_entry_page', label: '游戏主页' },
  { id: 'controlBar', labelKey: 'starchart.viewport.target_control_bar', label: '控制按钮' },
  { id: 'overlayStage', labelKey: 'starchart.viewport.target_overlay_stage', label: '常驻悬浮' },
  { id: 'escapeDialog', labelKey: 'starchart.viewport.target_escape_dialog', label: 'Esc 弹窗' },
] as const;

export type BuiltinRenderTarget = (typeof RENDER_TARGET_BUILTINS)[number]['id'];

export interface RenderTarget {
  /** A built-in target, or the token of an extension's view. */
  target: string;
  /** Rises with every request, so that a target that is already shown is loaded again. */
  revision: number;
  progress?: ModuleProgress | undefined;
}

const renderTargetStore = createSignalStore<RenderTarget>({ target: 'starchart', revision: 0 });

export const useRenderTarget = (): RenderTarget => useSignalStore(renderTargetStore);

export const selectRenderTarget = (target: string): void =>
  renderTargetStore.set((shown) => (shown.target === target ? shown : { target, revision: shown.revision }));

export const requestRenderTarget = (target: string, progress?: ModuleProgress): void =>
  renderTargetStore.set(({ revision }) => ({ target, progress, revision: revision + 1 }));

const PANE_TITLES: Readonly<Record<string, [key: string, title: string]>> = {
  starchart: ['left_sidebar.starmap.title', '路径图外观'],
  chapterList: ['left_sidebar.chapter_list_config.title', '章节列表配置'],
  entryPage: ['left_sidebar.entry_page.title', '游戏主页'],
  controlBar: ['left_sidebar.controls.hud_title', '控制器按钮'],
  overlayStage: ['left_sidebar.controls.overlay_title', '常驻悬浮'],
  escapeDialog: ['left_sidebar.escape_dialog.title', 'Esc 弹窗'],
};

/** Returns the sidebar's label for the target's settings. */
export const renderTargetTitle = (target: string, t: TranslateFn): string =>
  t(...(PANE_TITLES[target] ?? ['left_sidebar.inspect_ext.title', '扩展配置']));
