import type { ReactNode } from 'react';

export interface PropertyRowProps {
  label?: string;
  /** The label's hover title. By default the label itself, which may be cut off. */
  tooltip?: string;
  help?: string;
  /** Why a value was refused or isn't valid. */
  error?: string;
  children?: ReactNode;
}

/** One row of a panel: a label and its control. The controls of labelled rows line up. */
export function PropertyRow({ label, tooltip, help, error, children }: PropertyRowProps) {
  return (
    <div className="prop-row" role="group" aria-label={label}>
      {label && (
        <span className="prop-label" title={tooltip ?? label}>
          {label}
        </span>
      )}
      <div className="prop-control">{children}</div>
      {help && <p className="prop-help">{help}</p>}
      <ErrorLine text={error} />
    </div>
  );
}

const bringIntoView = (line: HTMLElement | null): void => line?.scrollIntoView({ block: 'nearest' });

/** Shows an error in the panel, and nothing when there is no text. */
export function ErrorLine({ text }: { text: string | undefined }) {
  return text ? (
    <p ref={bringIntoView} className="prop-error" role="alert">
      {text}
    </p>
  ) : null;
}
