/** The order and look of the player's buttons, and what its Escape key opens. */
import { type ControlLayout, healControlLayout, HudStyleSchema, type PloqEscapeDialogRef } from '#schema';
import type { TranslateFn } from '#studio/i18n/language.tsx';
import type { CommitMeta } from '#studio/state/operations/executionContext.ts';
import { createMountTarget, planControlItemMove } from './planning.ts';
import { replaceWithView } from './replacing.ts';
import { type EditContext, inOneEdit } from './commit.ts';

function changeLayout(
  context: EditContext,
  meta: CommitMeta,
  change: (layout: ControlLayout) => Partial<ControlLayout>,
) {
  context.commitSnapshotPatch(({ main, runtimeExtensions }) => {
    const { controlLayout } = healControlLayout(main, runtimeExtensions);
    main.controlLayout = { ...controlLayout, ...change(controlLayout) };
  }, meta);
}

/** Moves a button to the place of `besideId`. An index could be wrong, since the row may contain hidden buttons. */
export function moveControlItem(id: string, besideId: string, context: EditContext, t: TranslateFn): void {
  const description = t('inspector.extView.hud_order_commit', '调整控制器按钮顺序');
  changeLayout(context, { description, operationId: 'runtime:hud-order' }, ({ hudItems }) => {
    const place = hudItems.indexOf(besideId);
    return { hudItems: planControlItemMove(hudItems, id, place === -1 ? hudItems.length : place) };
  });
}

export function setHudStyle(patch: Partial<ControlLayout['hudStyle']>, context: EditContext): void {
  const coalesceKey = patch.minTop === undefined ? undefined : 'hud-min-top';
  const meta = { description: '调整控制器按钮外观', operationId: 'runtime:hud-style', coalesceKey };
  changeLayout(context, meta, ({ hudStyle }) => ({ hudStyle: HudStyleSchema.parse({ ...hudStyle, ...patch }) }));
}

/**
 * Sets what the player's Escape key opens, and mounts that view if needed. Without a choice the player's own dialog is
 * back, and the view stays mounted.
 */
export function setEscapeDialog(choice: PloqEscapeDialogRef | undefined, context: EditContext): void {
  const meta = { description: choice ? '设置 Esc 弹窗' : '还原默认 Esc 弹窗', operationId: 'runtime:escape-dialog' };
  inOneEdit(context, meta, (edit) => {
    const { main, runtimeExtensions } = edit.getSnapshot();
    if (!choice) {
      delete main.escapeDialog;
      return;
    }
    const { extensionId, viewId } = choice;
    const extension = runtimeExtensions?.find(({ id }) => id === extensionId);
    const isMounted = extension?.bindings.some((binding) => binding.enabled && (binding.viewId ?? viewId) === viewId);
    if (extension && !isMounted) {
      replaceWithView(extensionId, createMountTarget(extension, { id: viewId, slot: 'modal' }, ''), 'modal', edit);
    }
    main.escapeDialog = { extensionId, viewId };
  });
}
