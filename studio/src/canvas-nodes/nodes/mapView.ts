import { createContext, useContext } from 'react';

/** Whether a large chapter is zoomed out so far that its cards are only tiles, with their pictures and handles. */
export const MapViewContext = createContext(false);

export const useIsMapView = (): boolean => useContext(MapViewContext);
