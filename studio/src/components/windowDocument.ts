import { createContext, useContext } from 'react';

export interface WindowDocument {
  window: Window;
  document: Document;
}

/** The window in which a component stands: the main one, unless a panel was moved into a window of its own. */
export const WindowDocumentContext = createContext<WindowDocument>({
  get window() {
    return window;
  },
  get document() {
    return document;
  },
});

export const useWindowDocument = (): WindowDocument => useContext(WindowDocumentContext);

/** Where menus and dialogs are drawn: nothing outside the element that fills the screen can be seen. */
export const popupHost = ({ fullscreenElement, body }: Document): HTMLElement =>
  (fullscreenElement as HTMLElement | null) ?? body;
