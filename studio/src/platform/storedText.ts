/** Reads and writes texts in `localStorage`. If the browser blocks the storage or it is full, a text isn't kept. */

export function readStoredText(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function storeText(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
  } catch (error) {
    console.warn(`[storage] 无法保存 ${key}:`, error);
  }
}

/** Calls `follow` when another window has changed the text. Returns a function that stops this. */
export function followStoredText(key: string, follow: () => void): () => void {
  const listener = (event: StorageEvent) => event.key === key && follow();
  window.addEventListener('storage', listener);
  return () => window.removeEventListener('storage', listener);
}
