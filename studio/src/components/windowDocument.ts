import { createContext, useContext } from 'react';

export interface WindowDocument {
  window: Window;
  document: Document;
}

/** The window that shows a component: the main one, or the pop-out window of its panel. */
export const WindowDocumentContext = createContext<WindowDocument>({
  get window() {
    return window;
  },
  get document() {
    return document;
  },
});

export const useWindowDocument = (): WindowDocument => useContext(WindowDocumentContext);

/** The element in which menus and dialogs are drawn. In full screen, only the full-screen element can be seen. */
export const popupHost = ({ fullscreenElement, body }: Document): HTMLElement =>
  (fullscreenElement as HTMLElement | null) ?? body;
