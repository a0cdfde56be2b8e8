import { useEffect, useState } from 'react';
import { notify } from './notice.tsx';

/** Copies texts, and for a moment names the button whose text the clipboard has taken. */
export function useCopyFeedback(durationMs: number) {
  const [copied, setCopied] = useState<{ key: string } | null>(null);
  useEffect(() => {
    if (!copied) return undefined;
    const timer = setTimeout(() => setCopied(null), durationMs);
    return () => clearTimeout(timer);
  }, [copied, durationMs]);
  const copyText = (text: string, key: string) =>
    void navigator.clipboard.writeText(text).then(
      () => setCopied({ key }),
      (error: Error) => notify('error', error),
    );
  return { copiedKey: copied?.key ?? null, copyText };
}
