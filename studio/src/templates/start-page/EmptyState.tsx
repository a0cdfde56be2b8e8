/*
 * Provides the two placeholders that take the place of a card grid, one for an empty list and one
 * for a list still loading.
 */
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';

/**
 * Shares its minimum height with LoadingLine, so the section doesn't shrink below it when one
 * replaces the other.
 */
export function EmptyState({ icon: Icon, children }: { icon: LucideIcon; children: ReactNode }) {
  return (
    <div className="flex min-h-60 flex-col items-center justify-center gap-4 rounded-lg border border-dashed border-line px-8 text-center text-muted">
      <span className="flex size-14 items-center justify-center rounded-lg bg-panel text-faint">
        <Icon size={26} strokeWidth={1.5} aria-hidden />
      </span>
      <p className="max-w-96 text-balance">{children}</p>
    </div>
  );
}

/** Appears after a short delay, so that a list that loads quickly shows no loading text. */
export function LoadingLine({ children }: { children: ReactNode }) {
  // The status role lets screen readers announce the text without moving the focus.
  return (
    <p role="status" className="flex min-h-60 start-page-late items-center justify-center text-muted">
      {children}
    </p>
  );
}
