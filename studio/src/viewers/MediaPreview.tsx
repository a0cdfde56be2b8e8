import { Music } from 'lucide-react';
import { useCallback, useEffect, useEffectEvent, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { lookAtStreams, type WebmKind } from '#studio/layout/assets/webmKinds.ts';
import { fileNameOf, isVoiceRecording } from '#studio/state/files/assetKinds.ts';
import type { MediaKind } from './chooseViewer.ts';
import { PicturePreview } from './PicturePreview.tsx';
import { ViewerLoading } from './viewerParts.tsx';

interface MediumProps {
  url: string;
  relativePath: string;
  onError: (reason: string) => void;
}

const FAILURES = {
  image: ['viewport.preview.image_load_error', '图片文件已被移动、删除或无法加载'],
  video: ['viewport.preview.video_load_error', '视频文件已被移动、删除或无法解码播放'],
  audio: ['viewport.preview.audio_load_error', '音频文件已被移动、删除或无法播放'],
} as const;

/** Shows a picture, film or sound with the browser's own controls. Callers use the address as `key`. */
export function MediaPreview({ kind, ...medium }: MediumProps & { kind: MediaKind }) {
  const { t } = useLanguage();
  const { url, relativePath, onError } = medium;
  // The address is set here and not as a prop: React misses an `error` event from before the element is mounted, as
  // when the tab first loads.
  const load = useCallback((element: HTMLElement | null) => element?.setAttribute('src', url), [url]);
  // Browsers play the sound of a film whose picture they can't decode, and report no error.
  const [isBlack, setIsBlack] = useState(false);
  if (kind === 'webm') return <WebmMediaPreview {...medium} />;
  const [key, failure] = FAILURES[kind];
  const source = { ref: load, onError: () => onError(t(key, failure)) };
  return (
    <div className="viewer-medium">
      {kind === 'image' && <PicturePreview url={url} name={fileNameOf(relativePath)} onError={source.onError} />}
      {kind === 'video' && (
        <video
          controls
          controlsList="nodownload"
          {...source}
          onLoadedMetadata={({ currentTarget }) => setIsBlack(currentTarget.videoWidth === 0)}
        />
      )}
      {isBlack && <p role="status">{t('canvas.card.undecodable', '本机无法解码画面，转码为 H.264 后即可播放')}</p>}
      {kind === 'audio' && (
        <>
          <Music size={28} strokeWidth={1.5} className="text-faint" />
          <p>{fileNameOf(relativePath)}</p>
          <audio controls controlsList="nodownload" {...source} />
        </>
      )}
    </div>
  );
}

/** A WebM file may hold a film or only a sound. Its name doesn't say which, so the file itself is probed first. */
function WebmMediaPreview({ url, relativePath, onError }: MediumProps) {
  const { t } = useLanguage();
  const [streams, setStreams] = useState<WebmKind | null>(null);
  const settle = useEffectEvent((found: WebmKind | null) => {
    if (found || isVoiceRecording(relativePath)) setStreams(found ?? 'audios');
    else onError(t('viewer.webm_unknown', 'WebM 媒体流识别失败或文件已失效'));
  });
  useEffect(() => {
    let isShown = true;
    void lookAtStreams(url).then((found) => isShown && settle(found));
    return () => {
      isShown = false;
    };
  }, [url]);

  if (!streams) return <ViewerLoading>{t('viewer.webm_probing', '正在识别 WebM 音视频流…')}</ViewerLoading>;
  const isVideo = streams === 'videos';
  const failure = isVideo ? t('viewer.webm_video', 'WebM 视频无法播放') : t('viewer.webm_audio', 'WebM 音频无法播放');
  return (
    <MediaPreview {...{ url, relativePath }} kind={isVideo ? 'video' : 'audio'} onError={() => onError(failure)} />
  );
}
