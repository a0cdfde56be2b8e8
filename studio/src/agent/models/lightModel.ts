/** The key of the backend's small model, which writes summaries. The model list names it. */
import { isPlainObject } from '#schema';

let cachedLightModelKey: string | null = null;

const asKey = (key: unknown) => (typeof key === 'string' && key.trim()) || null;

export const parseLightModelKey = (body: unknown): string | null =>
  isPlainObject(body) ? asKey(body.lightModelKey) : null;

export const setCachedLightModelKey = (key: unknown): void => void (cachedLightModelKey = asKey(key));

export const getCachedLightModelKey = (): string | null => cachedLightModelKey;
