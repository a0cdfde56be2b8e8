export type DrawingStyle = Record<string, string | number | undefined>;

/** An element as a plain record, which each page turns into an element of its view library. */
export interface Drawing {
  tag: string;
  className?: string;
  /** Attributes of HTML elements are named as in React, those of SVG elements as SVG writes them. */
  attrs?: Record<string, string | number | boolean | undefined>;
  style?: DrawingStyle | undefined;
  children?: (Drawing | string)[];
}
