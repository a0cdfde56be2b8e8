import { Check, Copy } from 'lucide-react';
import { StudioButton, type StudioButtonProps } from '#studio/components/StudioButton.tsx';
import { useCopyFeedback } from '#studio/components/useCopyFeedback.ts';

interface CopyButtonProps extends StudioButtonProps {
  text: string;
  notice: string;
}

export function CopyButton({ text, notice, children, ...button }: CopyButtonProps) {
  const { copiedKey, copyText } = useCopyFeedback();
  const copy = () => copyText(text, text, { success: notice, error: '复制失败，请手动选择复制' });
  const isCopied = copiedKey === text;
  const isPrimary = button.variant === 'primary';
  return (
    <StudioButton {...button} onClick={copy}>
      {isCopied ? <Check className={isPrimary ? undefined : 'text-ok'} /> : <Copy />}
      {isCopied && isPrimary ? '已复制' : children}
    </StudioButton>
  );
}
