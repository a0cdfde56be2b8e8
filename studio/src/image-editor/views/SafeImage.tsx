/** A picture that is invisible until it has loaded, so the browser's icon for broken images never shows. */
import { type ComponentProps, useCallback, useState } from 'react';
import { setLruEntry } from '#studio/platform/lru.ts';

const MEDIA_LOADED_CACHE_LIMIT = 800;
/** Addresses of images that have loaded before. They are visible at once. */
const loadedMediaUrlCache = new Map<string, true>();

/** Hosts that can scale pictures. They are set at build time. Without a setting no address matches. */
const { VITE_COS_DOMAIN: cosDomain, VITE_MEDIA_IMAGE_HOST: mediaImageHost } = import.meta.env;
const NOT_TO_SCALE = /^(?:data|blob):|^[^?]*\.(?:glb|gltf|obj|ply|fbx|usdz|stl)(?:\?|$)|x-oss-process=|imageMogr2\//i;

function getThumbnailUrl(url: string, width: number, quality: number): string {
  const isInCos = cosDomain && url.includes('.cos.') && url.includes(`.${cosDomain}/`);
  const isScalable = isInCos || (mediaImageHost && url.includes(`${mediaImageHost}/`));
  if (!isScalable || NOT_TO_SCALE.test(url)) return url;
  return `${url}${url.includes('?') ? '&' : '?'}imageMogr2/thumbnail/${width}x/quality/${quality}/format/webp`;
}

interface SafeImageProps extends Omit<ComponentProps<'img'>, 'onLoad' | 'onError'> {
  src: string;
  /** Requests a smaller copy if the picture's host can scale. */
  thumbnailWidth?: number;
  thumbnailQuality?: number;
  /** Shows the former picture until the new one has loaded, as when a dropped picture is stored in the project. */
  keepsFormer?: boolean;
  onLoad?: (image: HTMLImageElement) => void;
}

export function SafeImage(props: SafeImageProps) {
  const { src, thumbnailWidth, thumbnailQuality = 70, keepsFormer = false, onLoad, style, ...rest } = props;
  const url = thumbnailWidth ? getThumbnailUrl(src, thumbnailWidth, thumbnailQuality) : src;
  const [settled, setSettled] = useState({ url: '', hasLoaded: false });
  const isAnother = settled.url !== url;
  const isSeen = (settled.hasLoaded && (keepsFormer || !isAnother)) || (isAnother && loadedMediaUrlCache.has(url));
  return (
    <img
      alt=""
      draggable={false}
      {...rest}
      src={url}
      style={isSeen ? style : { ...style, visibility: 'hidden' }}
      onLoad={({ currentTarget }) => {
        setLruEntry(loadedMediaUrlCache, url, true, MEDIA_LOADED_CACHE_LIMIT);
        setSettled({ url, hasLoaded: true });
        onLoad?.(currentTarget);
      }}
      onError={() => {
        loadedMediaUrlCache.delete(url);
        setSettled({ url, hasLoaded: false });
      }}
    />
  );
}

/** Shows a blob. Its object URL is released when the element no longer needs it. */
export function BlobImage({ blob, ...rest }: { blob: Blob } & ComponentProps<'img'>) {
  const show = useCallback(
    (image: HTMLImageElement) => {
      const url = URL.createObjectURL(blob);
      image.src = url;
      return () => URL.revokeObjectURL(url);
    },
    [blob],
  );
  return <img alt="" draggable={false} {...rest} ref={show} />;
}
