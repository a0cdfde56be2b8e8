/*
 * Shows a checkbox for each candidate of the `overlay` slot and hands every change to
 * `setMounted`. The pane keeps no checked state of its own: a box is ticked when the snapshot
 * gives its candidate at least one mount, so it changes only once the snapshot does.
 */
import type { PloqSnapshot } from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { ErrorLine } from '#studio/components/inspector/PropertyRow.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { useRefusal } from '#studio/layout/inspector/layers/cardParts.tsx';
import { useExtensionViewMounts } from '#studio/player-extensibility/mounts/useExtensionViewMounts.ts';
import { ShellPane } from './ShellPane.tsx';
import { listSlotCandidates, setMounted } from './shellViews.ts';

/** The layers that stay above the story while it plays; any number of them may be on. */
export function OverlayConfigPane({ snapshot }: { snapshot: PloqSnapshot }) {
  const { t } = useLanguage();
  const actions = useExtensionViewMounts();
  // The rows share this one refusal, so its text stands under the whole list and not beside the
  // box that was clicked.
  const { refusal, attempt } = useRefusal();
  // Each row acts on its own candidate alone, unlike the single choice in SourceMenu. A candidate
  // with two mounts still has one ticked box.
  const overlays = listSlotCandidates(snapshot, 'overlay');
  return (
    <ShellPane title={t('left_sidebar.controls.overlay_title', '常驻悬浮')} hintAnchor="overlay-config-pane">
      <div className="prop-group">
        {overlays.length === 0 && (
          <p className="prop-note">
            {t('left_sidebar.controls.overlay_empty_hint', '还没有可用的常驻悬浮：安装扩展后在这里勾选')}
          </p>
        )}
        {overlays.map((overlay) => (
          <div key={overlay.id} className="shell-row">
            <Checkbox
              label={overlay.label}
              checked={overlay.mounts.length > 0}
              onChange={(isOn) => attempt(() => setMounted(overlay, isOn, actions))}
            >
              {overlay.label}
            </Checkbox>
          </div>
        ))}
        <ErrorLine text={refusal} />
      </div>
    </ShellPane>
  );
}
