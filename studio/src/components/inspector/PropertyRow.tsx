import type { ReactNode } from 'react';

export interface PropertyRowProps {
  label?: string;
  /** Hover title of the label, which else is the label itself: it may be cut short. */
  tooltip?: string;
  help?: string;
  children?: ReactNode;
}

/** One row of a panel: what it is called, and what edits it. All rows share one line between the two. */
export function PropertyRow({ label, tooltip, help, children }: PropertyRowProps) {
  return (
    <div className="prop-row" role="group" aria-label={label}>
      {label && (
        <span className="prop-label" title={tooltip ?? label}>
          {label}
        </span>
      )}
      <div className="prop-control">{children}</div>
      {help && <p className="prop-help">{help}</p>}
    </div>
  );
}
