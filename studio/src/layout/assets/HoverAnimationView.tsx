import { useEffect, useRef } from 'react';
import { DotLottiePlayerAdapter, PagPlayerAdapter } from './animation/adapters.ts';

export function HoverAnimationView({ url, isPag }: { url: string; isPag: boolean }) {
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const adapter = new (isPag ? PagPlayerAdapter : DotLottiePlayerAdapter)({ autoplay: true, loop: true });
    // If loading fails, the box stays empty. The file's viewer shows the error.
    adapter.load(url, box.current!).catch(() => undefined);
    return () => adapter.destroy();
  }, [url, isPag]);
  return <div ref={box} className="size-full overflow-hidden" />;
}
