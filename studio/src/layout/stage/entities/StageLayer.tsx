import type { ReactNode } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';

/** One layer of what viewers see. Its language selects the fonts, as in the player. */
export function StageLayer({ children }: { children: ReactNode }) {
  const { lang } = useLanguage();
  return (
    <div className="stage-layer" lang={lang === 'en' ? 'en' : 'zh-CN'}>
      {children}
    </div>
  );
}
