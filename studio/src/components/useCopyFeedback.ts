import { useEffect, useState } from 'react';
import { notify } from './notice.tsx';
import { useWindowDocument } from './windowDocument.ts';

/** Copies texts. For a moment `copiedKey` names the button whose text was copied. */
export function useCopyFeedback(durationMs = 2000) {
  // Only the window with the focus may write to the clipboard, and the panel may be in a pop-out window.
  const { window: view } = useWindowDocument();
  const [copied, setCopied] = useState<{ key: string } | null>(null);
  useEffect(() => {
    if (!copied) return undefined;
    const timer = setTimeout(() => setCopied(null), durationMs);
    return () => clearTimeout(timer);
  }, [copied, durationMs]);
  const copyText = (text: string, key: string, notices?: { success: string; error: string }) =>
    void view.navigator.clipboard.writeText(text).then(
      () => {
        setCopied({ key });
        if (notices) notify('success', notices.success);
      },
      (error: Error) => notify('error', notices?.error ?? error),
    );
  return { copiedKey: copied?.key ?? null, copyText };
}
