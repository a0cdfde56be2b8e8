import { createContext, useContext } from 'react';

/** Whether a large chapter is zoomed out so far that its cards are drawn as plain tiles. */
export const MapViewContext = createContext(false);

export const useIsMapView = (): boolean => useContext(MapViewContext);
