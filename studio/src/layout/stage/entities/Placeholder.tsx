import clsx from 'clsx';
import { useEffect, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { StageEntityProps } from './stickerProps.ts';

/** Stands in for a sticker's missing media. The text has the same size at every zoom. */
export function Placeholder({ of, note, isFailure }: { of: StageEntityProps; note: string; isFailure?: boolean }) {
  const { entity, monitorScale } = of;
  return (
    <div
      className={clsx('stage-placeholder', isFailure && 'is-failure')}
      role={isFailure ? 'alert' : undefined}
      data-stage-capture-helper={isFailure ? undefined : 'true'}
      style={{ fontSize: 11 / monitorScale }}
    >
      <b>{entity.name}</b>
      <span>{note}</span>
    </div>
  );
}

/** Loads a picture only to learn whether it fails: backgrounds and borders report no failure. */
export function MissingPicture({ of }: { of: StageEntityProps }) {
  const { t } = useLanguage();
  const { mediaUrl } = of;
  const [brokenUrl, setBrokenUrl] = useState('');
  useEffect(() => {
    const probe = new Image();
    probe.onerror = () => setBrokenUrl(mediaUrl);
    probe.crossOrigin = 'anonymous';
    probe.src = mediaUrl;
    return () => void (probe.onerror = null);
  }, [mediaUrl]);
  return (
    brokenUrl === mediaUrl && (
      <Placeholder of={of} note={t('stage.monitor.image_failed', '图片加载失败，请检查素材')} isFailure />
    )
  );
}
