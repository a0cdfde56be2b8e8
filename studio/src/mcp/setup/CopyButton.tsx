/*
 * Renders a button that copies a given text, reports the outcome with a notice, and swaps its icon
 * for a check mark while the copy feedback lasts.
 */
import { Check, Copy } from 'lucide-react';
import { StudioButton, type StudioButtonProps } from '#studio/components/StudioButton.tsx';
import { useCopyFeedback } from '#studio/components/useCopyFeedback.ts';
import { useLanguage } from '#studio/i18n/language.tsx';

interface CopyButtonProps extends StudioButtonProps {
  text: string;
  notice: string;
}

export function CopyButton({ text, notice, children, ...button }: CopyButtonProps) {
  const { t } = useLanguage();
  const { copiedKey, copyText } = useCopyFeedback();
  const copy = () =>
    copyText(text, text, { success: notice, error: t('settings.mcp_config.copy_failed', '复制失败，请手动选择复制') });
  // The text is its own key, so the check mark goes away if `text` changes after copying.
  const isCopied = copiedKey === text;
  const isPrimary = button.variant === 'primary';
  // `onClick` comes after the spread, so a handler passed in by the caller is replaced.
  return (
    <StudioButton {...button} onClick={copy}>
      {isCopied ? <Check className={isPrimary ? undefined : 'text-ok'} /> : <Copy />}
      {isCopied && isPrimary ? t('common.copied', '已复制') : children}
    </StudioButton>
  );
}
