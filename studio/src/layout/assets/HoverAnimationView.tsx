import { useEffect, useRef } from 'react';
import { DotLottiePlayerAdapter, PagPlayerAdapter } from './animation/adapters.ts';

/** An animation that plays over and over. */
export function HoverAnimationView({ url, isPag }: { url: string; isPag: boolean }) {
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const adapter = new (isPag ? PagPlayerAdapter : DotLottiePlayerAdapter)({ autoplay: true, loop: true });
    // The box stays empty; the viewer says what is wrong with the file.
    adapter.load(url, box.current!).catch(() => undefined);
    return () => adapter.destroy();
  }, [url, isPag]);
  return <div ref={box} className="size-full overflow-hidden" />;
}
