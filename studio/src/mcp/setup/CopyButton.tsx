import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton, type StudioButtonProps } from '#studio/components/StudioButton.tsx';
import { useWindowDocument } from '#studio/components/windowDocument.ts';

const COPIED_MS = 2000;

interface CopyButtonProps extends StudioButtonProps {
  text: string;
  notice: string;
}

export function CopyButton({ text, notice, children, ...button }: CopyButtonProps) {
  // Only the window that has the focus may write to the clipboard, and settings stand in one of their own.
  const { window: view } = useWindowDocument();
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return undefined;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);

  async function copy(): Promise<void> {
    try {
      await view.navigator.clipboard.writeText(text);
      setCopied(true);
      notify('success', notice);
    } catch {
      notify('error', '复制失败，请手动选择复制');
    }
  }

  const isPrimary = button.variant === 'primary';
  return (
    <StudioButton {...button} onClick={copy}>
      {isCopied ? <Check className={isPrimary ? undefined : 'text-ok'} /> : <Copy />}
      {isCopied && isPrimary ? '已复制' : children}
    </StudioButton>
  );
}
