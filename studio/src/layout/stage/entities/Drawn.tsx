/*
 * Translates the core's drawings, which are plain trees of tags, attributes and styles, into React
 * elements. The outermost node is rendered as JSX so that it can take a ref and extra children;
 * the nodes below it are converted recursively.
 */
import { createElement, type ElementType, Fragment, type ReactElement, type ReactNode, type Ref } from 'react';
import type { Drawing } from '#core';

/**
 * React expects camel case, so `stroke-width` becomes `strokeWidth`. Names that start with
 * `data-`, `aria-` or `--` must keep their hyphens.
 */
const reactNameOf = (name: string) =>
  /^(data-|aria-|--)/.test(name) ? name : name.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase());

const inReactNames = (record: object | undefined) =>
  record && Object.fromEntries(Object.entries(record).map(([name, value]) => [reactNameOf(name), value]));

function toElement(drawing: Drawing | string): ReactElement | string {
  if (typeof drawing === 'string') return drawing;
  // Spreading the children passes them as separate arguments, so React asks for no keys.
  return createElement(drawing.tag, propsOf(drawing), ...(drawing.children ?? []).map(toElement));
}

const propsOf = ({ className, attrs, style }: Drawing) => ({
  className,
  ...inReactNames(attrs),
  style: inReactNames(style),
});

/** Turns one of the core's drawings into elements. `children` come last inside the outermost element. */
export function Drawn({ drawing, ref, children }: { drawing: Drawing; ref?: Ref<HTMLElement>; children?: ReactNode }) {
  const Tag = drawing.tag as ElementType;
  return (
    <Tag {...propsOf(drawing)} ref={ref}>
      {createElement(Fragment, null, ...(drawing.children ?? []).map(toElement))}
      {children}
    </Tag>
  );
}
