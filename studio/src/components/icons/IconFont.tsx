/*
 * Draws a named glyph as an inline SVG in a `span`. The SVG measures 1em and paints with
 * `currentColor`, so the span's font size and colour set its look.
 */
import type { ComponentProps } from 'react';
import { glyphNamed } from '#core';

export { ICON_NAMES } from '#core';

/**
 * Other `span` props pass through. A `className` is added to the icon's own classes, and entries
 * in `style` win over `size` and `color`.
 */
export interface IconFontProps extends ComponentProps<'span'> {
  name: string;
  /** In pixels. */
  size?: number;
  color?: string;
}

/** One glyph of the studio's own icons, sized and coloured like text. */
export function IconFont({ name, size = 16, color = '#fff', style, className, ...rest }: IconFontProps) {
  // A glyph may have stroked lines, filled shapes or both. If none is found, the span is still
  // rendered, but empty.
  const glyph = glyphNamed(name);
  return (
    <span
      {...rest}
      className={`iconfont icon-${name}${className ? ` ${className}` : ''}`}
      style={{
        fontSize: size,
        color,
        display: 'inline-flex',
        alignItems: 'center',
        justifyContent: 'center',
        lineHeight: 1.2,
        ...style,
      }}
    >
      {glyph && (
        <svg viewBox="0 0 24 24" width="1em" height="1em" aria-hidden>
          {glyph.line && (
            <path
              d={glyph.line}
              fill="none"
              stroke="currentColor"
              strokeWidth={2}
              strokeLinecap="round"
              strokeLinejoin="round"
            />
          )}
          {glyph.solid && <path d={glyph.solid} fill="currentColor" fillRule="evenodd" />}
        </svg>
      )}
    </span>
  );
}
