const isAskedFor = new URLSearchParams(location.search).get('studioPreview') === '1';

/** The studio holds this page in a frame and tells it what to play. */
export const isInStudio = isAskedFor && window.parent !== window;

/** Somebody has opened the address of such a frame by itself. */
export const isStudioMissing = isAskedFor && window.parent === window;
