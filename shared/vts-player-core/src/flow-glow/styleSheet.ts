/** Marks the one style element that holds the glow's keyframes. */
const FLOW_GLOW_STYLE_FLAG = 'data-vts-flow-glow';

/** The looping animations of the glow's shapes; the custom properties come from the shapes' own styles. */
export const FLOW_GLOW_CSS = `
@keyframes vts-flow-steady {
  0%, 100% { opacity: 1; }
}
@keyframes vts-flow-comet-light {
  0%, 100% { stop-opacity: 1; }
  1%, 74% { stop-opacity: 0; }
  80% { stop-opacity: 0.03; }
  86% { stop-opacity: 0.15; }
  92% { stop-opacity: 0.42; }
  97% { stop-opacity: 0.75; }
}
@keyframes vts-flow-breathe {
  0%, 100% { opacity: 0.12; }
  50% { opacity: 1; }
}
@keyframes vts-flow-expand {
  0% { transform: scale(0.05); opacity: 0; }
  15% { opacity: 1; }
  100% { transform: scale(1.4); opacity: 0; }
}
@keyframes vts-flow-implode {
  0% { transform: scale(1.4); opacity: 0; }
  20% { opacity: 1; }
  100% { transform: scale(0.05); opacity: 0; }
}
@keyframes vts-flow-scan-x {
  0% { transform: translateX(0px); }
  100% { transform: translateX(var(--scan-travel)); }
}
@keyframes vts-flow-scan-y {
  0% { transform: translateY(0px); }
  100% { transform: translateY(var(--scan-travel)); }
}
@keyframes vts-flow-radar {
  0% { transform: rotate(0deg); }
  100% { transform: rotate(360deg); }
}
@keyframes vts-flow-spark {
  0%, 65%, 100% { transform: scale(0.5); opacity: 0; }
  72% { transform: scale(1.6); opacity: 1; }
  85% { transform: scale(0.8); opacity: 0.3; }
}
@keyframes vts-flow-draw {
  0%, 100% { stroke-dashoffset: var(--perimeter); opacity: 0; }
  5% { opacity: 1; }
  45%, 55% { stroke-dashoffset: 0; opacity: 1; }
  95% { opacity: 1; }
}
@keyframes vts-flow-edge {
  0%, 100% { opacity: 0.05; }
  25%, 45% { opacity: 1; }
  55%, 90% { opacity: 0.05; }
}
@keyframes vts-flow-curtain {
  0%, 100% { transform: translateY(-8%) skewX(-12deg); opacity: 0.2; }
  50% { transform: translateY(8%) skewX(12deg); opacity: 1; }
}
@keyframes vts-flow-ripple {
  0% { transform: scale(0.02); opacity: 0; }
  10% { opacity: 1; }
  100% { transform: scale(1.6); opacity: 0; }
}
@keyframes vts-flow-electric {
  0%, 100% { transform: translate(0px, 0px); opacity: 0.1; }
  10%, 30%, 60%, 80% { transform: translate(1px, -1px); opacity: 1; }
  20%, 40%, 70%, 90% { transform: translate(-1px, 1px); opacity: 0.2; }
  50% { transform: translate(0px, 0px); opacity: 1; }
}
@keyframes vts-flow-ray {
  0%, 100% { stroke-dashoffset: var(--ray); opacity: 0; }
  15% { opacity: 1; }
  70% { stroke-dashoffset: 0; opacity: 1; }
  95% { stroke-dashoffset: calc(0px - var(--ray)); opacity: 0; }
}
@keyframes vts-flow-tile {
  0%, 80%, 100% { transform: translateY(2%); opacity: 0; }
  40% { transform: translateY(-2%); opacity: 1; }
}
`;

interface StyleElement {
  textContent: string | null;
  setAttribute(name: string, value: string): void;
}

/** What the style sheet needs of a page; this code is built without DOM types. */
interface StylePage {
  /**
   * All members are optional, so a host whose global document offers only part of the DOM is
   * passed over by the checks instead of causing an exception.
   */
  querySelector?(selector: string): unknown;
  createElement?(tag: 'style'): StyleElement;
  head?: StyleParent | null;
  documentElement?: StyleParent | null;
}

interface StyleParent {
  appendChild?(child: StyleElement): unknown;
}

/** Puts the keyframes into the page once; without a page there is nothing to do. */
export function ensureFlowGlowCss(): void {
  // Where there is no global document, as in Node, page is undefined and the next line returns.
  const { document: page } = globalThis as { document?: StylePage };
  // The search is made in the page rather than with a module variable, so a second copy of this
  // module finds the existing style as well. Later calls end here, so callers need not keep track
  // of whether the keyframes are in place.
  if (!page?.querySelector || !page.createElement || page.querySelector(`[${FLOW_GLOW_STYLE_FLAG}]`)) return;
  // A document can lack a head; its root element then takes the style.
  const parent = page.head ?? page.documentElement;
  // Returning before anything is created leaves the page unchanged, so a later call can still
  // succeed once there is a parent.
  if (!parent?.appendChild) return;
  const style = page.createElement('style');
  // The selector above tests only for the presence of the attribute, whatever its value. Without
  // this flag, each call would add another copy of the keyframes.
  style.setAttribute(FLOW_GLOW_STYLE_FLAG, '');
  style.textContent = FLOW_GLOW_CSS;
  // Inserted last, so that the style enters the page already flagged and filled.
  parent.appendChild(style);
}
