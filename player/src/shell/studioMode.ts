const isAskedFor = new URLSearchParams(location.search).get('studioPreview') === '1';

/** The studio holds this page in a frame and tells it what to show. */
export const isInStudio = isAskedFor && window.parent !== window;

/** The address of a studio frame was opened in a window of its own, where no studio answers. */
export const isStudioMissing = isAskedFor && window.parent === window;
