/*
 * Edits one zone music setting for a batch of nodes. A draft of the whole setting lives in local
 * state, and each row merges its own field into it through `change`. Only confirming hands the
 * draft to the caller; cancelling drops it. Since the draft is complete, the caller also gets the
 * fields that nobody touched.
 */
import { type ReactNode, useState } from 'react';
import { createEmptyPloqResources, DEFAULT_ZONE_MUSIC, type PloqResources, type PloqZoneMusic } from '#schema';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { DebouncedNumberField } from '#studio/components/inputs/DebouncedFields.tsx';
import { SliderInput } from '#studio/components/inputs/SliderInput.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { VideoAssetPicker } from '#studio/layout/assets/VideoAssetPicker.tsx';

interface ZoneMusicBatchDialogProps {
  targetCount: number;
  /**
   * Above zero, this brings up the overwrite warning and the button that takes the nodes out of
   * their zones.
   */
  alreadyConfiguredCount: number;
  initialValue: PloqZoneMusic | undefined;
  /**
   * Without resources the picker gets the audio root of an empty set, so the dialog can open
   * before they are there.
   */
  resources: PloqResources | null | undefined;
  /**
   * Gets the full setting and not just the changed fields.
   */
  onApply: (zoneMusic: PloqZoneMusic) => void;
  /** Takes the nodes out of their zones. */
  onClear: () => void;
  onCancel: () => void;
}

/** Sets the zone music of one or more nodes. It plays on without a break between nodes that have the same music. */
export function ZoneMusicBatchDialog({
  targetCount,
  alreadyConfiguredCount,
  initialValue,
  resources,
  onApply,
  onClear,
  onCancel,
}: ZoneMusicBatchDialogProps) {
  const { t } = useLanguage();
  // The initial value is spread last, so its fields win and the defaults fill in what it lacks;
  // when it is undefined, the defaults remain. This is read only on mount, so a new `initialValue`
  // does not replace a draft in progress.
  const [music, setMusic] = useState<PloqZoneMusic>({ ...DEFAULT_ZONE_MUSIC, ...initialValue });
  // Merges into the newest draft and not the one last drawn, so a volume and a fade changed before
  // the next render are both kept.
  const change = (fields: Partial<PloqZoneMusic>) => setMusic((current) => ({ ...current, ...fields }));
  // A plain function and not a component: a component defined in here would be a new type on each
  // render, and React would remount the field and lose its focus. The fade runs from 0 to 30
  // seconds in steps of 0.5, and a field left empty is stored as 0.
  const fadeField = (field: 'fadeInSec' | 'fadeOutSec', label: string) => (
    <Row label={label}>
      <DebouncedNumberField
        className="unity-input w-20"
        min={0}
        max={30}
        step={0.5}
        debounceMs={0}
        value={music[field]}
        allowEmpty
        ariaLabel={label}
        onCommit={(seconds) => change({ [field]: seconds ?? 0 })}
      />
      <span className="unity-unit">{t('common.unit_seconds', '秒')}</span>
    </Row>
  );
  // Confirming needs an audio asset, and an id of only spaces counts as none. Taking the music
  // away therefore goes through `onClear`, which is offered only if some of the nodes have music
  // already.
  return (
    <DialogWindow
      title={t('canvas.zone_music_dialog.title', '批量设置区域背景音乐')}
      width={360}
      height="fit-content"
      onClose={onCancel}
      footer={
        <>
          {alreadyConfiguredCount > 0 && (
            <StudioButton onClick={onClear}>{t('canvas.zone_music_dialog.clear', '移出区域')}</StudioButton>
          )}
          <StudioButton onClick={onCancel}>{t('common.cancel', '取消')}</StudioButton>
          <StudioButton variant="primary" disabled={!music.audioAssetId.trim()} onClick={() => onApply(music)}>
            {t('common.confirm', '确认')}
          </StudioButton>
        </>
      }
    >
      <p className="hv-note">
        {t(
          'canvas.zone_music_dialog.hint',
          '配置了相同音乐的节点属于同一区域，音乐跨场景、跨交互、跨章节持续播放不打断。',
        )}
      </p>
      {alreadyConfiguredCount > 0 && (
        <p className="mt-2 text-warn">
          {t(
            'canvas.zone_music_dialog.overwrite_warning',
            '选中的 {total} 个节点中有 {configured} 个已配置区域音乐，将被覆盖。',
            { total: targetCount, configured: alreadyConfiguredCount },
          )}
        </p>
      )}
      <h3 className="mt-4 mb-2 font-semibold">
        {t('canvas.zone_music_dialog.section', '区域音乐配置（{count} 个节点）', { count: targetCount })}
      </h3>
      <div className="flex max-h-[420px] flex-col gap-2 overflow-auto">
        <Row label={t('inspector.zoneMusic.audio_label', '音频资源')}>
          <VideoAssetPicker
            kind="audios"
            root={(resources ?? createEmptyPloqResources()).audios}
            value={music.audioAssetId}
            onChange={(audioAssetId) => change({ audioAssetId })}
          />
        </Row>
        <Row label={t('inspector.zoneMusic.volume_label', '音量')}>
          <SliderInput value={music.volume} unit="%" showInput={false} onChange={(volume) => change({ volume })} />
        </Row>
        {fadeField('fadeInSec', t('inspector.zoneMusic.fade_in_label', '淡入时长'))}
        {fadeField('fadeOutSec', t('inspector.zoneMusic.fade_out_label', '淡出时长'))}
        <Row label={t('inspector.zoneMusic.follow_rate_label', '同步倍速')}>
          <label className="flex items-center gap-2">
            <input
              type="checkbox"
              checked={music.followPlaybackRate}
              onChange={(event) => change({ followPlaybackRate: event.target.checked })}
            />
            {t('inspector.zoneMusic.follow_rate_hint', '音乐随场景倍速变速（不变调）')}
          </label>
        </Row>
      </div>
    </DialogWindow>
  );
}

/**
 * The label column is fixed at 64px so that the fields of all rows line up. `min-w-0` lets the
 * other column shrink, so a long asset name cannot push the row wider than the dialog.
 */
function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="grid grid-cols-[64px_1fr] items-center gap-2">
      <span className="text-muted">{label}</span>
      <div className="flex min-w-0 items-center gap-2">{children}</div>
    </div>
  );
}
