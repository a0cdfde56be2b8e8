/*
 * Lets the author pick one extension view of the `modal` slot, or none. The choice is read from
 * `snapshot.main.escapeDialog`, not from mounts as in RenderSourceSelect, and it is written
 * through `setEscapeDialog`. Below the menu stand the settings of the matching candidate, or a
 * note on the default dialog if there is no match.
 */
import { extControlItemId, type PloqSnapshot, resolveEscapeDialogSurfaceId } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { runtimeViewLabel } from '#studio/player-extensibility/mounts/slots.ts';
import { useExtensionViewMounts } from '#studio/player-extensibility/mounts/useExtensionViewMounts.ts';
import { moduleInspectorTracker } from '#studio/registries/signals/usageFlags.ts';
import { SourceMenu } from './RenderSourceSelect.tsx';
import { ShellPane } from './ShellPane.tsx';
import { listSlotCandidates } from './shellViews.ts';
import { ExtensionViewConfigPage } from './ViewSettings.tsx';

/** Chooses what the Escape key opens during play. */
export function EscapeDialogConfigPane({ snapshot }: { snapshot: PloqSnapshot }) {
  const { t } = useLanguage();
  const actions = useExtensionViewMounts();
  // SourceMenu displays only `label`, so the view's label is joined to the name here. The other
  // fields stay, because the pick and the settings below read `extension` and `view` from them.
  const candidates = listSlotCandidates(snapshot, 'modal').map((candidate) => ({
    ...candidate,
    label: `${candidate.name} · ${runtimeViewLabel(candidate.view)}`,
  }));
  const choice = snapshot.main.escapeDialog;
  // A stored choice that no longer resolves is treated like no choice: `current` stays undefined
  // and the menu shows the default.
  const holds = choice && resolveEscapeDialogSurfaceId(choice, snapshot.runtimeExtensions);
  const current = candidates.find(({ id }) => holds && id === extControlItemId(choice.extensionId, choice.viewId));
  return (
    <ShellPane title={t('left_sidebar.escape_dialog.title', 'Esc 弹窗')} hintAnchor="escape-dialog-config-pane">
      <SourceMenu
        title={t('left_sidebar.escape_dialog.trigger_title', '切换 Esc 弹窗')}
        builtinLabel={t('left_sidebar.escape_dialog.empty', '默认（原版 Esc 弹窗）')}
        candidates={candidates}
        current={current}
        onPick={(picked) => {
          // The default entry arrives as undefined and is passed on as such. If this call throws,
          // the tracker below is not marked and SourceMenu reports the error.
          actions.setEscapeDialog(picked && { extensionId: picked.extension.id, viewId: picked.view.id });
          moduleInspectorTracker.markEscapeDialogSelected();
        }}
      />
      {current ? (
        <ExtensionViewConfigPage snapshot={snapshot} extension={current.extension} view={current.view} />
      ) : (
        <p className="prop-note">
          {t(
            'left_sidebar.escape_dialog.empty_desc',
            '当前使用原版 Esc 弹窗：游玩中按 Esc 弹出退出 / 返回主页确认。从上方选择一个已安装扩展的「全屏弹窗」后，Esc 打开的就是它。',
          )}
        </p>
      )}
    </ShellPane>
  );
}
