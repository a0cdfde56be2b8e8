/** Mouse buttons that move the view: the middle and the right one. */
export const PAN_ON_DRAG = [1, 2];

/** Held while clicking, they add to the selection. */
export const MULTI_SELECTION_KEYS = ['Shift', 'Meta', 'Control'];

export const PRO_OPTIONS = { hideAttribution: true };

/** In larger chapters only the nodes in view are drawn. */
export const CANVAS_VIRTUALIZE_NODE_LIMIT = 200;

/** How far the pointer may stray during a click, in pixels. */
export const CLICK_TOLERANCE = 4;

export const MIN_ZOOM = 0.15;
export const MAX_ZOOM = 2.5;

/** Leaves room at the top for the titles over the cards and the canvas's toolbar, and around few cards for the next ones. */
export const FIT_VIEW = { maxZoom: 1, padding: { x: '5%', top: '80px', bottom: '5%' } } as const;
