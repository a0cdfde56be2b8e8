/** Mouse buttons that move the view: the middle and the right one. */
export const PAN_ON_DRAG = [1, 2];

/** Keys that, held during a click, add the node to the selection or remove it. */
export const MULTI_SELECTION_KEYS = ['Shift', 'Meta', 'Control'];

export const PRO_OPTIONS = { hideAttribution: true };

/** In larger chapters only the nodes in view are drawn. */
export const CANVAS_VIRTUALIZE_NODE_LIMIT = 200;

/** How far the pointer may stray during a click, in pixels. */
export const CLICK_TOLERANCE = 4;

export const MIN_ZOOM = 0.15;
export const MAX_ZOOM = 2.5;

/** Room at the top for the canvas's toolbar and the titles over the cards. */
const TOP = 80;
const CARD_TITLE = 32;

/** Fits the nodes below the toolbar and the checklist, at most at full size. */
export const FIT_VIEW = {
  maxZoom: 1,
  get padding() {
    const checklist = document.querySelector<HTMLElement>('.canvas-onboarding');
    const bottom = checklist ? checklist.offsetTop + checklist.offsetHeight + CARD_TITLE : 0;
    return { x: '5%', top: `${Math.max(TOP, bottom)}px`, bottom: '5%' } as const;
  },
};
