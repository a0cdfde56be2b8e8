/*
 * Shows an active download as a name above a track, and draws nothing otherwise.
 */
import { Download } from 'lucide-react';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { NodeDownload } from './nodeDownloads.ts';

/** The progress bar at the bottom of a card whose cloud asset is being downloaded. */
export function NodeDownloadBar({ state }: { state: NodeDownload | undefined }) {
  const { t } = useLanguage();
  if (!state?.active) return null;
  // A totalBytes of 0 means that no share can be shown: the percentage is left out and the track
  // is indeterminate. Otherwise the fill is at least 2% wide, so at 0% a sliver is visible.
  const { label, percent, totalBytes } = state;
  return (
    <div
      className="sn-download"
      role="progressbar"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      aria-label={t('canvas.card.downloading', '云素材下载中：{name}', { name: label })}
    >
      <div className="sn-download-line">
        <Download size={10} />
        <span className="truncate">{label}</span>
        {totalBytes > 0 && <span className="sn-download-percent">{percent}%</span>}
      </div>
      <div className="sn-download-track">
        {totalBytes > 0 ? <div style={{ width: `${Math.max(2, percent)}%` }} /> : <div className="is-indeterminate" />}
      </div>
    </div>
  );
}
