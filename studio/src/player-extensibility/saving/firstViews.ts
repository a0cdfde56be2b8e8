/*
 * Announces the start page of a newly saved extension and offers a button that switches the
 * extension's mounts off again. Nothing is shown if no enabled binding puts a view in the `entry`
 * slot, or if that page is the extension's only view.
 */
import type { PloqRuntimeExtension } from '#schema';
import { notify } from '#studio/components/notice.tsx';
import { extensionDisplayName } from '#studio/extensibility/host/status.ts';
import { translate } from '#studio/i18n/language.tsx';
import type { StudioExecutionContext } from '#studio/state/operations/executionContext.ts';
import { setEnabled } from '../mounts/runtimeExtensionService.ts';

const READING_MS = 60_000;

/** Tells the author that a new extension's start page is already shown, since few expect one in a mini-game. */
export function tellOfFirstViews({ id, views, bindings }: PloqRuntimeExtension, context: StudioExecutionContext): void {
  // A binding without a `viewId` matches no view here, so it doesn't count as showing the start
  // page.
  const isShown = (slot: string) =>
    bindings.some(({ enabled, viewId }) => enabled && views.some((view) => view.id === viewId && view.slot === slot));
  if (!isShown('entry') || views.length === 1) return;
  const text = '「{name}」附带的开始页和其他示例界面现在会在作品里显示，开始页会先于你的开始画面出现。';
  notify('info', translate('left_sidebar.extensions.first_views', text, { name: extensionDisplayName(id) }), {
    duration: READING_MS,
    action: {
      label: translate('left_sidebar.extensions.first_views_off', '保留我的画面'),
      run: () => void setEnabled(id, false, undefined, context),
    },
  });
}
