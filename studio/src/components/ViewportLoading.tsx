/*
 * Shows a spinner with a text that names what is being loaded.
 */
import { LoaderCircle } from 'lucide-react';
import { useLanguage } from '#studio/i18n/language.tsx';

/**
 * Each target has a translation key and a default text. The const assertion keeps them as pairs,
 * so both can be destructured with their exact types.
 */
const LABELS = {
  simulator: ['viewport.loading.simulator', '正在加载模拟器…'],
  preview: ['viewport.loading.preview', '正在加载素材预览…'],
  stage: ['viewport.loading.stage', '正在加载画面排版…'],
  'media-edit': ['viewport.loading.media_edit', '正在加载素材编辑…'],
} as const;

/** Shown in a tab while the code of its view is loaded. */
export function ViewportLoading({ target }: { target: keyof typeof LABELS }) {
  const { t } = useLanguage();
  const [key, label] = LABELS[target];
  return (
    <div className="viewport-placeholder is-late" role="status" aria-busy aria-live="polite">
      <LoaderCircle size={20} className="animate-spin" />
      <p>{t(key, label)}</p>
    </div>
  );
}
