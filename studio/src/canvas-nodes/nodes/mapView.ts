import { createContext, useContext } from 'react';

/** Whether hundreds of cards are in view, each as small as a thumb. They are then tiles: their pictures and handles alone. */
export const MapViewContext = createContext(false);

export const useIsMapView = (): boolean => useContext(MapViewContext);
