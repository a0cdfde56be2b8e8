export type Message = Record<string, unknown>;

/** The studio's window, which holds this page in a frame. */
export interface StudioLink {
  post(message: Message): void;
  listen(listener: (message: Message) => void): () => void;
}

interface PageWindow {
  parent: { postMessage(message: unknown, target: string): void };
  addEventListener(type: 'message', listener: (event: MessageEvent) => void): void;
  removeEventListener(type: 'message', listener: (event: MessageEvent) => void): void;
}

export function connectStudio(page: PageWindow): StudioLink {
  return {
    post: (message) => page.parent.postMessage(cloneable(message), '*'),
    listen(listener) {
      const receive = ({ source, data }: MessageEvent) => {
        if (source === page.parent && typeof data === 'object' && data !== null) listener(data as Message);
      };
      page.addEventListener('message', receive);
      return () => page.removeEventListener('message', receive);
    },
  };
}

/** Copies a message, and leaves out functions, which can't be sent to another window. */
function cloneable(message: Message): unknown {
  try {
    return structuredClone(message);
  } catch {
    return JSON.parse(JSON.stringify(message));
  }
}
