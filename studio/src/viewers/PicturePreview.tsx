/*
 * Loads the picture into a detached image to learn its natural size, and renders nothing until
 * that is known. The size then picks the branch: an ordinary `img` or, above the pixel limit, a
 * canvas that receives a reduced bitmap. Failures of the measuring, of the `img` and of the
 * reduction all end in the caller's `onError`.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { ViewerLoading } from './viewerParts.tsx';

/** Painting a larger picture would stall the window, so a small copy is shown. SVG files are always shown directly. */
const MOST_PIXELS = 8192 * 8192;
const SHRUNK_SIDE = 2560;

interface Size {
  width: number;
  height: number;
}

interface PicturePreviewProps {
  url: string;
  name: string;
  onError: () => void;
}

/** Shows a picture. It is measured before it is painted, so that a huge one can be replaced by a small copy. */
export function PicturePreview({ url, name, onError }: PicturePreviewProps) {
  const [size, setSize] = useState<Size>();
  const fail = useEffectEvent(onError);
  useEffect(() => {
    const probe = new Image();
    const listening = new AbortController();
    probe.addEventListener(
      'load',
      () => setSize({ width: probe.naturalWidth, height: probe.naturalHeight }),
      listening,
    );
    probe.addEventListener('error', () => fail(), listening);
    probe.src = url;
    return () => listening.abort();
  }, [url]);

  if (!size) return null;
  // The area counts, not the single side: 10000 × 6000 is 60,000,000 pixels and stays below the
  // limit of 67,108,864, while 9000 × 8000 is 72,000,000 and is shrunk.
  const isHuge = size.width * size.height > MOST_PIXELS && !/\.svg$/i.test(name);
  if (isHuge) return <ShrunkPicture {...{ url, name, onError }} {...size} />;
  return <img className="is-checkerboard" src={url} alt={name} onError={onError} />;
}

function ShrunkPicture({ url, name, onError, width, height }: PicturePreviewProps & Size) {
  const { t } = useLanguage();
  const canvas = useRef<HTMLCanvasElement>(null);
  const [isDrawn, setIsDrawn] = useState(false);
  const fail = useEffectEvent(onError);
  useEffect(() => {
    const leaving = new AbortController();
    const { signal } = leaving;
    // Brings the longer side to 2560: 12000 × 8000 gives a width of 2560, and 8000 × 12000 gives
    // ceil(1706.67) = 1707. The height is left to the browser, which keeps the proportions.
    const resizeWidth = Math.ceil((width * SHRUNK_SIDE) / Math.max(width, height));
    const draw = async () => {
      const file = await (await fetch(url, { signal })).blob();
      const copy = await createImageBitmap(file, { resizeWidth, resizeQuality: 'medium' });
      // The signal can't cancel the decoding, so a copy that arrives after clean-up is closed here
      // to release its memory.
      if (signal.aborted) return copy.close();
      Object.assign(canvas.current!, { width: copy.width, height: copy.height });
      canvas.current!.getContext('bitmaprenderer')!.transferFromImageBitmap(copy);
      setIsDrawn(true);
    };
    draw().catch(() => signal.aborted || fail());
    return () => leaving.abort();
  }, [url, width, height]);

  return (
    <>
      {!isDrawn && <ViewerLoading>{t('viewport.preview.shrinking', '图片很大，正在生成预览…')}</ViewerLoading>}
      <canvas ref={canvas} className="is-checkerboard" role="img" aria-label={name} hidden={!isDrawn} />
    </>
  );
}
