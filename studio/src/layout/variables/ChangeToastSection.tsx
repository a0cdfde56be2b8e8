/*
 * Shows the settings of one change notice and passes edits up without storing them. The stored
 * value may be undefined, so changeToastOf turns it into a toast whose fields can be read
 * directly, and everything drawn comes from that. A change goes back through onChange as an object
 * with just the changed field; putting it together with the rest of the toast is left to the
 * caller. Icon, side and duration are drawn only while the toast is enabled.
 */
import type { PloqAssetFolder, PloqChangeToast } from '#schema';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { VideoAssetPicker } from '#studio/layout/assets/VideoAssetPicker.tsx';
import { changeToastOf, shownSeconds, toDurationMs } from '#studio/state/edits/inventory.ts';
import { CheckRow } from './CheckRow.tsx';

export interface ChangeToastSectionProps {
  /**
   * Undefined for an entry that has no toast settings of its own yet.
   */
  value: PloqChangeToast | undefined;
  /**
   * While this is undefined, a short status text stands in place of the icon picker, and the other
   * fields work as usual.
   */
  images: PloqAssetFolder | undefined;
  /**
   * Gets one field per call, such as { side: 'left' }, so the receiver must merge it and not
   * replace the whole toast with it.
   */
  onChange: (fields: Partial<PloqChangeToast>) => void;
  /**
   * Written to the data-hint-anchor attribute of the section; React leaves the attribute out when
   * this is undefined.
   */
  hintAnchor?: string;
}

/** Edits the notice that a variable or prop has changed. */
export function ChangeToastSection({ value, images, onChange: set, hintAnchor }: ChangeToastSectionProps) {
  const { t } = useLanguage();
  // The duration is kept in milliseconds but edited in seconds: shownSeconds converts it for the
  // field and toDurationMs converts it back on commit. An emptied field is passed to toDurationMs
  // as 0. Turning the toast off sends only enabled: false, so this section does not clear the
  // icon, side and duration.
  const toast = changeToastOf(value);
  return (
    <div data-hint-anchor={hintAnchor}>
      <UnityComponent title={t('left_sidebar.change_toast.section_title', '变动提示 CHANGE TOAST')}>
        <CheckRow
          label={t('left_sidebar.change_toast.enabled_label', '显示变动提示')}
          text={t('left_sidebar.change_toast.enabled_toggle', '数值/道具变动时在画面侧边浮出提醒')}
          help={t('left_sidebar.change_toast.enabled_hint', '纯展示不拦截操作；跨场景继续显示，进入星路图自动销毁')}
          checked={toast.enabled}
          onChange={(enabled) => set({ enabled })}
        />
        {toast.enabled && (
          <>
            <PropertyRow label={t('left_sidebar.change_toast.icon_label', '提示图标')}>
              {images ? (
                <VideoAssetPicker
                  root={images}
                  kind="images"
                  value={toast.iconAssetId}
                  emptyLabel={t('left_sidebar.change_toast.icon_empty', '— 无图标（回落自身图标）—')}
                  onChange={(iconAssetId) => set({ iconAssetId })}
                />
              ) : (
                <span className="prop-status">{t('left_sidebar.change_toast.icon_no_pool', '未加载资源池')}</span>
              )}
            </PropertyRow>
            <PropertyRow label={t('left_sidebar.change_toast.side_label', '弹出位置')}>
              <RowSelect<PloqChangeToast['side']>
                value={toast.side}
                options={[
                  { value: 'right', label: t('left_sidebar.change_toast.side_right', '右侧') },
                  { value: 'left', label: t('left_sidebar.change_toast.side_left', '左侧') },
                ]}
                ariaLabel={t('left_sidebar.change_toast.side_label', '弹出位置')}
                onChange={(side) => set({ side })}
              />
            </PropertyRow>
            <PropertyRow label={t('left_sidebar.change_toast.duration_label', '停留时长')}>
              <DebouncedNumberField
                className="unity-input"
                value={shownSeconds(toast.durationMs)}
                allowEmpty
                // Commits only when the field is left; else an emptied field would be filled with the minimum.
                debounceMs={Infinity}
                min={0.5}
                max={8}
                step={0.5}
                placeholder="2"
                ariaLabel={t('left_sidebar.change_toast.duration_label', '停留时长')}
                onCommit={(seconds) => set({ durationMs: toDurationMs(seconds ?? 0) })}
              />
              <span className="unity-unit">{t('left_sidebar.change_toast.duration_unit', '秒')}</span>
            </PropertyRow>
          </>
        )}
      </UnityComponent>
    </div>
  );
}
