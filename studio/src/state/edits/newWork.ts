import { createMinimalPloqSnapshot, type PloqSnapshot } from '#schema';
import { translate } from '#studio/i18n/language.tsx';
import { newLoadingScreen } from '../stages/loadingScreen.ts';

/** Creates a work. Its first chapter, scene and loading screen have texts in the author's language. */
export function createNewWork(title?: string): PloqSnapshot {
  const work = createMinimalPloqSnapshot({
    title,
    opening: {
      chapter: translate('canvas.new.first_chapter', '第一章 序章'),
      scene: translate('canvas.new.opening', '开场'),
      slugline: translate('canvas.new.opening_line', '故事从这里开始'),
      exit: translate('canvas.new.opening_exit', '场景结束'),
    },
  });
  const { themes, meta } = work.main;
  return { ...work, main: { ...work.main, loadingScreen: newLoadingScreen(themes, meta.screenOrientation) } };
}
