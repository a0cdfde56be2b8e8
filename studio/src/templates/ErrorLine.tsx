/*
 * Renders its children as an alert paragraph, beside a small icon that is hidden from screen
 * readers.
 */
import { CircleAlert } from 'lucide-react';
import type { ReactNode } from 'react';

export function ErrorLine({ children }: { children: ReactNode }) {
  return (
    <p role="alert" className="flex flex-none gap-2 rounded-md bg-err-soft px-3 py-2 wrap-anywhere">
      <CircleAlert size={14} className="h-lh flex-none text-err" aria-hidden />
      {children}
    </p>
  );
}
