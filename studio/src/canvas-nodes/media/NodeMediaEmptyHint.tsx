interface NodeMediaEmptyHintProps {
  /** A band stands in place of the media area, a block fills it. */
  variant?: 'band' | 'block';
  title: string;
  hint?: string;
}

/** A placeholder for a card's missing video. */
export function NodeMediaEmptyHint({ variant = 'block', title, hint }: NodeMediaEmptyHintProps) {
  return (
    <div className={`sn-media-empty is-${variant === 'band' ? 'band' : 'block'}`} title={title}>
      <i className="sn-icon is-film" />
      <span className="sn-media-empty-title">{title}</span>
      {hint && <span className="sn-media-empty-hint">{hint}</span>}
    </div>
  );
}
