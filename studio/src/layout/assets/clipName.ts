import { useLanguage } from '#studio/i18n/language.tsx';
import { useWork } from '#studio/state/document/openWork.ts';

/** Names a part of a cut film after the scene that shows it, since its file's name is a digest. */
export function useClipName(path: string): string | undefined {
  const { t } = useLanguage();
  const scene = useWork(({ chapters }) =>
    path.startsWith('video/generated/')
      ? chapters.flatMap(({ scenes }) => scenes).find(({ videoAssetId }) => videoAssetId === path)?.label
      : undefined,
  );
  return scene && t('left_sidebar.resources.clip_of_scene', '片段 · {scene}', { scene });
}
