/** Small choices kept in the page's storage. Where that is closed or full, a choice holds only while its view is shown. */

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

/** Calls `follow` when another window has changed the text, and gives the function that ends it. */
export function followStoredText(key: string, follow: () => void): () => void {
  const listener = (event: StorageEvent) => event.key === key && follow();
  window.addEventListener('storage', listener);
  return () => window.removeEventListener('storage', listener);
}
