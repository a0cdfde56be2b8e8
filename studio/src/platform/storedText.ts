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
