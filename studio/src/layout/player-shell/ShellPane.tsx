import type { ReactNode } from 'react';

interface ShellPaneProps {
  title: string;
  /** Stands after the title, in small type. */
  subject?: string;
  hintAnchor?: string;
  children: ReactNode;
}

/** The frame of the panes whose settings the skin preview shows. */
export function ShellPane({ title, subject, hintAnchor, children }: ShellPaneProps) {
  return (
    <div className="side-pane" data-hint-anchor={hintAnchor}>
      <header className="side-pane-head">
        <h2>{title}</h2>
        {subject && <span className="prop-caption">{subject}</span>}
      </header>
      <div className="side-pane-body shell-pane">{children}</div>
    </div>
  );
}
